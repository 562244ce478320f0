// COMPONENT_FLASH: new firmware for the microcontroller of the cache module, a backplane or a carrier.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_component_flash(logical_request *lreq);

}  // namespace tarvo
