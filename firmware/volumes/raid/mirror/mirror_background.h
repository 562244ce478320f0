// The background side of mirrored volumes: their state, their rebuild and their surface scan, as slots of raid_api.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

// Sets `*accepted` when members with nothing left to be rebuilt from were taken as they are.
volume_state_code unit_state_raid1(logical_data *volume, bool *accepted);

// Another copy of the drive's data is readable.
bool raid1_drive_redundancy(unsigned drive, const logical_data *volume);

void rebuild_init_raid1(logical_data *volume);
background_result rebuild_iteration_raid1(const member_range &range, u32 mode);
surface_iteration_result surface_iteration_raid1(u8 unit, u64 block, u32 count, bool blocking);

}  // namespace tarvo
