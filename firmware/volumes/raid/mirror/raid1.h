// Mirrors of two or more copies. Copy k of data position p is the member at index p + k * `primary_drive_count`.
#pragma once
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

void init_raid_1(raid_operations *operations);

// Whether this is a write that takes a transfer buffer for each chunk.
bool is_double_buffered(const logical_request *lreq);

// Links a copy of a finished write behind it for every further copy of the position, and returns the last of them.
preq_struct *chain_mirrored_write(preq_struct *write, bool holds_lock, const logical_data *ld, u32 position);

// Advances a drive map index to the next copy; false when there is none.
[[nodiscard]] bool raid1_next_drive_in_mirror(u32 *index, const logical_data *ld);

// The data position of a drive map index.
u32 raid1_primary_drive(u32 index, const logical_data *ld);

// The member, never its spare, that holds a copy of a data position.
u8 primary_drive_idx_to_nth_mirror_without_spare(u32 position, u32 copy, const logical_data *ld);

}  // namespace tarvo
