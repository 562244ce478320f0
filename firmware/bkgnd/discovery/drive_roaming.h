// Following the drives of the configuration to the indexes that they have now.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// Renumbers the drives throughout the live record. True when any had moved.
[[nodiscard]] bool MoveDrives(drive_ris_entry *drives);

}  // namespace tarvo
