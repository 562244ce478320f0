// Reads a page of a drive's vendor data, wherever its kind of drive keeps it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Task context, into SHRAM or XRRAM. A SATA drive keeps its vendor pages as logs of the same number.
[[nodiscard]] bool drive_read_vpd_page(logical_request *lreq, unsigned drive, u8 page, void *buffer, u32 size);

// Reads the first sector of a log that the drive's directory lists.
[[nodiscard]] bool sata_read_log_page(unsigned drive, u8 page, void *buffer, u32 size);

// `sata_read_log_page` without a look at the directory.
[[nodiscard]] bool _sata_read_log_page(unsigned drive, u8 page, void *buffer);

}  // namespace tarvo
