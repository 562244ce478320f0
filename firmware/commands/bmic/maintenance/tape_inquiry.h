// The special inquiry of the host's tape tools.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_tape_special_inquiry(logical_request *lreq);

}  // namespace tarvo
