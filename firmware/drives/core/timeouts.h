// Drive requests that don't come back: the list of those outstanding, and the steps taken when one expires.
#pragma once
#include "firmware/records/requests/dma_status.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

constexpr u32 NO_TIMEOUT_SECONDS = 0x7FFFFFFF;

// Guards IoPathVars.outstanding_physicals, and each drive's list of requests whose latency is watched.
extern OS_SpinLock preq_timeout_Lock;

// Set to have the next heartbeat look for devices whose state asks for this action.
extern shared<u8> abort_task_set_needed;
extern shared<u8> it_nexus_reset_needed;
extern shared<u8> reset_drive;

// Any context. Puts the request on the list; the heartbeat calls the handler when the seconds have passed. Until it is
// cancelled its latency is watched, too, unless its `timed_stamp` is NOT_TIMED.
void set_timeout_callback(preq_struct *preq, u32 seconds, physical_routine handler);

// Global lock held. The request is on the list. A new time-out leaves the watch on its latency as it is.
void cancel_timeout_callback(preq_struct *preq);
void reschedule_timeout_callback(preq_struct *preq, u32 seconds, physical_routine handler);

// The handler that every drive request starts with. Resets follow after 3 and 10 seconds, a lock-up after 28.
void timeout_handler_stage1_abort(preq_struct *preq);

void print_timeout(const preq_struct *preq, const char *action);

// Heartbeat task, global lock held. Runs the handlers that are due, then the aborts and resets they have asked for.
void process_timeouts();

}  // namespace tarvo
