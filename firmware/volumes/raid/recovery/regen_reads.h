// What the redundant levels share when they regenerate a request. All of it runs in the ERROR task.
#pragma once
#include "firmware/base/records.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// A large physical sector has mostly gone bad as a whole, and the drive is slow to say so. It is quick where single
// blocks have been marked bad, and then the others can be read. So they are tried for this long.
constexpr u32 QUICK_ANSWER_TICKS = TICKS_PER_SECOND / 2;

// Whether the drive took no longer to fail the request. Else it would be as slow with each of the others.
bool failed_quickly(const preq_struct *failed);

// Makes one of the task's own requests a repeat of `failed` on another drive that belongs to no chain or sequence.
void prepare_regen_read(preq_struct *read, const preq_struct *failed, unsigned drive);

// Sends `count` such reads, linked from `first`, and waits for them all.
void run_regen_reads(preq_struct *first, u32 count, const preq_struct *failed, u8 unit, logical_data *ld);

// A failed write is as good as done once its drive counts as failed, provided that the volume lives on without it.
void settle_failed_write(preq_struct *failed, const logical_data *ld, bool *done_if_drive_fails);

// The drive from which these blocks of a member can be read, else NO_READABLE_DRIVE. Unlike `readable_drive` it finds
// them on a drive that is still being rebuilt, if that has come so far.
u8 source_of_blocks(const logical_data *ld, u32 member, u64 drive_block, u32 count);

// Whether the volume goes on if the drive is failed.
bool can_do_without(const logical_data *ld, u32 drive);

bool in_data_area(const logical_data *ld, u64 drive_block);

}  // namespace tarvo
