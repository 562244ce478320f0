// Matching the boxes in the record with the boxes that are there now.
#pragma once
#include "firmware/bkgnd/discovery/ris_copies.h"

namespace tarvo {

// Keeps the numbers and drive indexes of missing boxes free.
void HandleMissingBox(drive_ris_entry *drives);

// Fills `box_move_source` of every entry.
void GetDriveMoveMapFromBoxMvmnt(drive_ris_entry *drives);

}  // namespace tarvo
