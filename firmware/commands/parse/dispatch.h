// Execution of logical requests, and the dispatch round that runs those that wait for another turn.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// One request that the background task wants executed by the next dispatch round.
extern shared<logical_request *> background_logical_queued_for_parse;

// The request for which the other host requests are being drained, if any.
extern shared<logical_request *> quiesce_waiting_logical;

extern shared<u32> total_logical_retries;

// Task context. On return the request is complete or in flight.
void execute_logical_request(logical_request *lreq);

// Notes whether the request log is on, and if so the time.
void start_request_log_timer(logical_request *lreq);

// Task context. Whoever waits in the Parse task for other requests must keep calling it.
void dispatch_ready_logicals();

// Task context. Executes every request of the retry list.
void dispatch_retries();

// Any context, after queuing work for the dispatch round: asks for a round and wakes the Parse task.
void request_dispatch_round();

// Any context. Uses up one of the request's retries and queues it for another attempt.
void Retry_SubmitRequest(logical_request *lreq);

// Task context. Waits until no host request is outstanding but this one, which may be null. With `flush` it drains
// the cache too and returns whether that succeeded.
[[nodiscard]] bool quiesce_other_host_requests(logical_request *lreq, bool flush);

inline void wait_for_other_host_requests(logical_request *lreq)
{
    (void)quiesce_other_host_requests(lreq, false);  // only the flush can fail
}

}  // namespace tarvo
