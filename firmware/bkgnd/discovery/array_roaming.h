// Taking in volumes whose drives carry another configuration than the chosen one.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

struct roamed_volumes {
    u64 imported;            // the units that were added, or replaced by a later account of themselves
    u64 disputed;            // those of which the drives give accounts that contradict each other
    u32 rivals;              // the drives with the other account
    u32 trusted[MAX_UNITS];  // the drives that are to each unit what the live record says
};

// After MoveDrives(). Gives the live record the latest account of every volume of `chosen`, and adds the other volumes
// that the drives bring. One that doesn't fit in is refused, and its drives go into `drives_left_alone`.
void MoveArray(const ris *chosen, const drive_ris_entry *drives, roamed_volumes *result);

// After all roaming. True when the result contradicts itself: `global_ris` is then null again.
[[nodiscard]] bool MoveCleanup();

bool volume_added();

}  // namespace tarvo
