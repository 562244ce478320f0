// Following the drives of the configuration to the indexes that they have now.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// Renumbers the drives throughout the live record. True when any had moved.
[[nodiscard]] bool MoveDrives(const ris *chosen, drive_ris_entry *drives);

// What the live record says of either index, it then says of the other.
void exchange_indexes(unsigned one, unsigned other);

}  // namespace tarvo
