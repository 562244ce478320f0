// Execution of logical requests, and the dispatch round that runs those that wait for another turn.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/commands/hooks.h"

namespace tarvo {

// The request for which the other host requests are being drained, if any.
extern shared<logical_request *> quiesce_waiting_logical;

extern shared<u32> total_logical_retries;  // the console reads it without the global lock

// Notes whether the request log is on, and if so the time.
void start_request_log_timer(logical_request *lreq);

// Task context. Executes every request of the retry list.
void dispatch_retries();

// Wakes the task that takes in the host's requests, unless it is at work or somebody else is about to wake it. Whoever
// has an inner lock, as one has it to queue a command, gets the event under that and sets it afterwards.
u32 claim_intake_event();
void wake_intake(u32 event = claim_intake_event());

// One dispatch round, by the task that takes in the host's requests, or else in that task's next one.
void dispatch_ready_logicals();

// No host request is outstanding but this one, which may be null; or the tasks are to stop.
bool other_host_requests_have_ended(const logical_request *lreq);

// In a handler, and with host I/O held if it is to last. Waits until no host request is outstanding but this one, which
// may be null. With `flush` it drains the cache too and returns whether that succeeded.
[[nodiscard]] bool quiesce_other_host_requests(logical_request *lreq, bool flush);

// The same for the host requests that came before this one.
void wait_for_earlier_host_requests(logical_request *lreq);

}  // namespace tarvo
