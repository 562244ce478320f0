// The host's way to the backplanes' microcontrollers.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result DiagTullyBackplaneAPI(logical_request *lreq);

}  // namespace tarvo
