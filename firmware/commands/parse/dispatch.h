// Execution of logical requests, and the dispatch round that runs those that wait for another turn.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/commands/hooks.h"

namespace tarvo {

// The console's request, which the Parse task executes between two commands. The background task sleeps meanwhile.
extern shared<logical_request *> background_logical_queued_for_parse;

// A host request is open that can't end while the background task sleeps, so nobody may wait for it then.
bool host_waits_for_background_task();

// Fails the console's request unexecuted, and so wakes the background task.
void turn_console_request_away(logical_request *lreq);

// The request for which the other host requests are being drained, if any.
extern shared<logical_request *> quiesce_waiting_logical;

extern shared<u32> total_logical_retries;  // the console reads it without the global lock

// Notes whether the request log is on, and if so the time.
void start_request_log_timer(logical_request *lreq);

// Task context. Executes every request of the retry list.
void dispatch_retries();

inline void wait_for_other_host_requests(logical_request *lreq)
{
    (void)quiesce_other_host_requests(lreq, false);  // only the flush can fail
}

}  // namespace tarvo
