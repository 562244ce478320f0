// The way of a finished request back to its originator: inline when it is simple, else through the Complete task.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/records/requests/dma_status.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Any context, with or without the global lock. When one of these returns, the request may be gone.

// A drive request has ended. A failed one goes to the Error task when that can help.
void physical_request_complete(preq_struct *preq);

// A drive request's outcome is final: does its XOR work, frees its buffer, lets its sequence go on, and counts it out
// of its logical request.
void to_completion_task(preq_struct *preq);

// Counts a drive request out, here or in the Complete task. The last one completes its logical request.
void queue_completion(preq_struct *preq);

// A request that the cache serves is freed by this or by `cache_logical_complete_isr`, whichever comes last.
void cache_logical_complete(logical_request *lreq);

// Counts a host's read or write that is about to go to the drives, and gives it its callback, unless that is done.
void count_in_flight(logical_request *lreq);

// The callbacks of host reads and writes that go to the drives.
callback_result write_thru_complete_cb(logical_request *lreq, void *private_data, request_status status);
callback_result host_read_complete_cb(logical_request *lreq, void *private_data, request_status status);

// Has the Complete task run a routine that never waits. False when that task has enough to do: the caller is then
// quicker to do the work itself.
[[nodiscard]] bool give_errand_to_complete_task(physical_routine routine, preq_struct *preq);

// Queues a request for the next dispatch round, which the caller asks for. Null is allowed.
void queue_logical_for_dispatch(logical_request *lreq);

// Task context. Executes what has been queued, without the global lock.
void dispatch_queued_logicals();

void Complete_Task();

}  // namespace tarvo
