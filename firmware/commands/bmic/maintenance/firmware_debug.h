// FIRMWARE_DEBUG: a look at the sensors, the memory pools, the phys and the drives' bandwidths.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_firmware_debug(logical_request *lreq);

}  // namespace tarvo
