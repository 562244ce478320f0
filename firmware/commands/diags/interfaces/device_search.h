// Finding devices by what they are.
#pragma once
#include "firmware/protocol/bmic/diagnostics.h"
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// The first device behind `previous` that passes the device_filter. DIAG_NO_DEVICE starts the search, and ends it.
u16 FindNextDevice(u16 previous, u16 filter);

// The shelf whose enclosure processor the device is, or null.
box_record *GetEnclosureData(u32 device);

}  // namespace tarvo
