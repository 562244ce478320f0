// Copies a range of blocks from one member drive to another, or compares the two, under the range's stripe lock.
#pragma once
#include "firmware/raid/common/raid_api.h"

namespace tarvo {

// `mode` is a background_mode, in which generating means copying; the results are background_result bits.

// Background task: waits for the result. `block` is a drive block, `request_type` marks rebuild or surface I/O.
u32 copy_or_compare_drives(unsigned unit, unsigned target, unsigned source, u64 block, u32 count, logical_data *volume,
                           u32 mode, u32 request_type);

// BKGND_IO_OK when it has started, else BKGND_IO_IMPOSSIBLE. Either way the unit's scan hears of one completed
// operation.
u32 copy_or_compare_non_blocking(unsigned unit, unsigned target, unsigned source, u64 block, u32 count,
                                 logical_data *volume, u32 mode, u32 request_type);

}  // namespace tarvo
