// The built-in diagnostics, which one management command reaches by its sub-codes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Serves DIAGS_PASS_THRU, by the contract of a BMIC handler.
handler_result diag_main(logical_request *lreq);

}  // namespace tarvo
