// From a block of a drive back to the volume that owns it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// The answer for a block in the rows that an expansion is moving, which belongs to neither layout. Not dereferenceable.
inline logical_data *layout_being_moved()
{
    return reinterpret_cast<logical_data *>(~uintptr_t{0});
}

// The layout that holds the block, with its unit in `*unit`; null when none does; or `layout_being_moved()`.
logical_data *map_physical_block_to_logical_unit(u32 drive, u64 block, u8 *unit);
logical_data *map_physical_block_to_logical_unit_during_expand(u32 drive, u64 block, u8 unit);

void print_pba_to_lba(u32 drive, u64 block);

}  // namespace tarvo
