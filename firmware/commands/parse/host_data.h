// Whether a command that takes data from the host has been sent that data.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// For every decoded command, before any handler sees it. False after staging which field was at fault.
[[nodiscard]] bool host_data_is_sound(logical_request *lreq);

// Whether the buffer of a pass-through command goes to the device, and doesn't come from it.
bool data_goes_to_device(unsigned device, const u8 *cdb);

}  // namespace tarvo
