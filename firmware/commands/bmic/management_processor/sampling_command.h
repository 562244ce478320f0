// OBEL_INIT: starts the polling of the management processor and carries the health log to it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_initiate_period_sampling(logical_request *lreq);

}  // namespace tarvo
