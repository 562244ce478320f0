// The record that a drive keeps about itself in its metadata area: the bandwidth that was measured for it.
#pragma once
#include "firmware/protocol/drive_records.h"

namespace tarvo {

// The console prints the numbers.
enum class [[nodiscard]] drive_specific_result{done = 0, failed = -1, not_for_this_drive = -2};

// Task context; both wait for the drive, and take any index. A record that is spoiled counts as a failure, and is not
// handed out. Only a configured drive is written.
drive_specific_result drive_specific_read(unsigned drive, drive_specific_record *record);
drive_specific_result drive_specific_bw_write(unsigned drive, const stored_bandwidth &bandwidth);

}  // namespace tarvo
