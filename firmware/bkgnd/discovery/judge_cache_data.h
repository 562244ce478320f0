// Start-up: whether the data that the cache module has preserved goes with the drives that are here.
#pragma once
#include "firmware/bkgnd/discovery/array_roaming.h"
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// Notes the `data_fit` of each drive to each volume, by the record that it came with.
void compare_drives_with_cache(const drive_ris_entry *drives);

void distrust_drives_older_than_cache(roamed_volumes *roamed);

// Once the drives are reconciled. Returns whether the record has to be saved.
[[nodiscard]] bool judge_cache_data(const roamed_volumes &roamed, bool drives_are_refused);

}  // namespace tarvo
