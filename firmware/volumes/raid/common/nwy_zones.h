// A volume is cut into 8 to 16 zones. Rebuild and expansion skip those that the host has never touched.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Marks every zone as neither accessed nor written, and returns that map.
u16 init_nwy_zone(logical_data *ld);

// One bit for each zone that the range touches.
u32 map_lba_range_to_nwy_zones(const logical_data *ld, u64 block, u32 count);

u64 map_nwy_zone_to_starting_lba(const logical_data *ld, u8 zone);

}  // namespace tarvo
