// CLEAR_CONFIG: all volumes go, and so do the records on drives that no volume uses.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_clear_controller_config(logical_request *lreq);

}  // namespace tarvo
