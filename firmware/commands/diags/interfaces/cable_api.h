// The host's way to the managed cables and their CPLD.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result DiagManagedCableAPI(logical_request *lreq);

}  // namespace tarvo
