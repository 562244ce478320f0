// Where data and parity lie in a row. An index counts the members of one parity group; a position counts the row's
// data strips. This also holds for RAID 4, 5+1 and 6 and for several groups, though no such volume is served.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"

namespace tarvo {

constexpr u32 NO_DRIVE_INDEX = MAX_DRIVES;

// Parity stays on one member for 2 to the power of this many rows.
unsigned parity_shift(const logical_data *ld);

// The index of the first parity strip in a row of a group.
u32 get_parity_drive_index(const logical_data *ld, u64 group_row);
u32 next_parity_drive_index(const logical_data *ld, u32 parity_index, u32 nth);
u32 data_drive_index(const logical_data *ld, u32 position, u32 parity_index);

// The inverses; NO_DRIVE_INDEX when the index holds the other kind of strip.
u32 drive_index_to_data_position(const logical_data *ld, u32 parity_index, u32 index);
u32 drive_index_to_parity_position(const logical_data *ld, u32 parity_index, u32 index);  // nothing calls it

bool are_all_parity_drives_ok(const logical_data *ld, u32 group, u32 parity_index);

// The index of the row's only unavailable data member; NO_DRIVE_INDEX when there is none or more than one.
u32 one_unreadable_data_drive(const logical_data *ld, u32 group, u32 parity_index);

// How many blocks of a range that starts at a position and offset lie on an index, up to the end of the row.
// Nothing calls it.
u32 calc_lreq_block_count_on_drive(const logical_data *ld, u32 parity_index, u32 index, u32 count, u32 position,
                                   u32 strip_offset);

}  // namespace tarvo
