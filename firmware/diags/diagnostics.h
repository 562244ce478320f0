// The built-in diagnostics, which a management command starts.
#pragma once
#include "firmware/core/records.h"

namespace tarvo {

// Serves DIAGS_PASS_THRU, by the contract of a BMIC handler.
int diag_main(logical_request *request);

// Once in each pass of the background task: runs the queued tests.
void process_diag_tests();

}  // namespace tarvo
