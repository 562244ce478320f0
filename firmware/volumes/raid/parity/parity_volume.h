// A parity volume as a whole: its state, its redundancy, and the scan that builds and verifies its parity.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

// Slots of `raid_operations`.
volume_state_code unit_state_parity(logical_data *ld, bool *accepted);
bool drive_redundancy_parity(u32 drive, const logical_data *ld);
surface_iteration_result surface_iteration_parity(u8 unit, u64 block, u32 count, bool blocking);

}  // namespace tarvo
