// The built-in diagnostics, which a management command starts.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Serves DIAGS_PASS_THRU, by the contract of a BMIC handler.
handler_result diag_main(logical_request *lreq);

// Once in each pass of the background task: runs the queued tests.
void process_diag_tests();

// While one of these runs, the cache's memory holds test patterns.
bool diag_data_retention_testing();
bool diag_cache_memory_testing();

// The test of the cache's data retention, which goes on across a restart of the server.
void check_for_data_retention_testing();
bool diag_data_retention_discarded();

}  // namespace tarvo
