// The read-only attributes of the SCSI host and of its devices.
#pragma once
#include "platform/scsi.h"

namespace tarvo {

extern const host_attribute tarvo_host_attributes[];
extern const device_attribute tarvo_device_attributes[];

}  // namespace tarvo
