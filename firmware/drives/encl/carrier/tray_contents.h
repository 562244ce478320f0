// What goes into a tray record.
#pragma once
#include "firmware/drives/encl/carrier/carrier_access.h"

namespace tarvo {

// Any context. All that the controller knows at this moment: everything but the enclosure's part, the carrier's
// version and the checksum.
VC_TRAY_DATA draft_tray_record(u32 drive, failure_reason reason, tray_save_reason why);

// draft_tray_record for a bay in which a disk is seated that has no link.
VC_TRAY_DATA draft_tray_record_of_bay(u32 box, u8 bay);

// Task context: a shelf is asked.
tray_enclosure_info enclosure_data(u32 box, carrier_route carrier);

}  // namespace tarvo
