// Chooses which copy of a mirror serves a read. Each policy returns an index of the drive map.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// The copies in turn.
u32 rr_load_balance(u32 position, const logical_data *ld);

// The copy that is already streaming there, else the nearest of the least busy. `block` is without `offset_to_data`.
u32 hdd_load_balance(u32 position, u64 block, u32 count, const logical_data *ld);

// The least busy copy.
u32 ssd_load_balance(u32 position, const logical_data *ld);  // nothing calls it

}  // namespace tarvo
