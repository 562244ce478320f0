// Taking in volumes whose drives carry another configuration than the chosen one.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// For a drive whose copy was not selected: imports those volumes of the copy whose members are all there, this drive
// being the last of them. Returns the units that they have become.
u64 MoveArray(unsigned drive, const drive_ris_entry *drives);

// After all roaming. True when the result contradicts itself: `global_ris` is then null again.
[[nodiscard]] bool MoveCleanup();

// For the cache's restart: drops the lines of volumes that were replaced by another branch of themselves. True when
// dirty lines were among them.
[[nodiscard]] bool check_invalidate_cache_for_remerged_units();

bool volume_added();

}  // namespace tarvo
