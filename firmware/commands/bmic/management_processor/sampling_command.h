// OBEL_INIT: sets how often the management processor is polled, and answers with a sample of the controller's state
// and the next section of the health stream.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_initiate_period_sampling(logical_request *lreq);

}  // namespace tarvo
