// The host's way to the bytes of the board's I2C devices, past the images that the firmware keeps of them.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result DiagReadWriteI2C(logical_request *lreq);

}  // namespace tarvo
