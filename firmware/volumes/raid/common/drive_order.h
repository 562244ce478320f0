// The order of a new volume's members.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Sorts the drive map by box, smallest box first, and spreads each parity group over the boxes where that helps the
// volume to survive the loss of one.
void reorder_drive_map(logical_data *ld);

}  // namespace tarvo
