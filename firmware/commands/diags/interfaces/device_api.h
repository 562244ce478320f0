// The host's way to the devices of the topology, and to the elements and buffers of a shelf.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result DiagDeviceApi(logical_request *lreq);

}  // namespace tarvo
