// What the levels need to regenerate data in the Error task.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Takes the stripe lock of a failed host request unless it needs none. True: somebody else holds the stripe. Don't wait
// for that: the holder may have a request of its own in the recovery queue.
[[nodiscard]] bool regen_lock_stripe(const preq_struct *failed, u8 unit, bool *locked, u16 *lock_id);

// One block into recovery_buffer_address + `offset`; a non-zero `xor_option` XORs it into what is there.
// The results are for status_failed().
[[nodiscard]] request_status regen_read_sector(unsigned drive, u64 block, u32 offset, u8 xor_option);
[[nodiscard]] request_status regen_write_sector(unsigned drive, u64 block);

// Whether one of the pending writes from `sequence` on covers the block of the drive (MAX_DRIVES: of any drive),
// and where its new data lies.
bool is_block_in_write_sequence(unsigned drive, u64 block, const preq_struct *sequence, u64 *address);

}  // namespace tarvo
