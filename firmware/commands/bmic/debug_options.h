// The management commands for the diagnostic options.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_debug_set_diags_options(logical_request *lreq);
handler_result bmic_debug_sense_diags_options(logical_request *lreq);

}  // namespace tarvo
