// The configuration record's table of the boxes that it was written with.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// The index that the shelf of this entry has now, or MAX_BOXES when it isn't there.
u32 regd_box_in_current_tbl(const ris_box &entry);

// The boxes that the load has found replaced by others in the same place.
extern u32 replaced_box_map;

// At the end of the load: brings the table, and the places of absent members, up to date. True when that has to be
// saved.
[[nodiscard]] bool UpdateBoxMove();

// For every change of the configuration. A shelf is often plugged in after the first volume has been made, and only its
// entry lets the next start keep its place. So the entries of absent boxes stay too.
void update_present_boxes_in_ris();

}  // namespace tarvo
