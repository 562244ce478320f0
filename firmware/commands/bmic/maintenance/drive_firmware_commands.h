// The host asks how a deferred update of the drives' firmware goes.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_sense_deferred_update_status(logical_request *lreq);

}  // namespace tarvo
