// The host's way to the drive carriers, and to the data that they are authenticated with.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result DiagVexalCarrierAPI(logical_request *lreq);

}  // namespace tarvo
