// Finding drives at start-up for the idle spares that are gone or no longer suit their volumes.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// Returns the lowest spare that needed another drive, or NO_DRIVE when all are as they were.
[[nodiscard]] unsigned MoveSpares(const drive_ris_entry *drives);

}  // namespace tarvo
