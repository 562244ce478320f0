// The batches of tests that wait for the background task. `process_diag_tests` is in commands/hooks.h.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// The request stays open until its batch has ended.
handler_result add_diag_test_to_queue(logical_request *lreq);

// The Parse task, before a command that must not run beside a test. Returns when every batch has given way.
void end_diag_tests(logical_request *lreq);

}  // namespace tarvo
