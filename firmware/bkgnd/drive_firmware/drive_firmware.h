// Drive firmware that the host has left in the metadata area, to be flashed at the next start.
#pragma once

namespace tarvo {

// Background task, before its first pass. Returns when flashing is over.
void ddff_scan_drives();

}  // namespace tarvo
