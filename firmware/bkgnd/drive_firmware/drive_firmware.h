// Drive firmware that the host has left in the metadata area, to be flashed at the next start.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Background task, before its first pass. Returns when flashing is over.
void ddff_scan_drives();

// Task context. The host has set the clock: dates the results of updates that were made before that.
void ddff_update_time();

}  // namespace tarvo
