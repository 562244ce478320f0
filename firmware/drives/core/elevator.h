// Each drive's queue: sorts ordinary I/O into ascending sweeps, lets urgent work overtake, and limits what is
// outstanding. Everything here may be called from any context, with or without the global lock.
#pragma once
#include "firmware/drives/core/queue_drive_request.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/requests/request_type.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// No more is sent to a rotating drive while a host request has been at it for longer than this, in fine-timer ticks.
extern shared<u32> latency_boundry;

extern shared<u32> prioritized_lp_reqs_cache_retry;  // the console reads these two without a lock
extern shared<u32> prioritized_lp_reqs_lock_wait;

// Guards the queues in `pdd`, which the console shows.
extern OS_SpinLock Elevator_Lock;

void elevator_init();

constexpr u32 ELEVATOR_LATENCY_SETTINGS = 6;
void update_elevator(u32 setting);

// Sends a request to its `actual_drive` now or later. It is no longer the caller's.
void queue_elevator_request(preq_struct *preq, bool at_front);

// Queues a request without sending it: somebody must call `elevator_submit` afterwards.
void elevator_queue(preq_struct *preq, bool at_front);

// Sends the drive's next request. Returns QDR_ACCEPTED, or why nothing was sent; a refused request stays queued.
submit_result elevator_submit(u32 drive);

// Takes the drive's next request out of the queues without sending it; null when there is none.
preq_struct *elevator_dequeue(u32 drive);

// Move cache flushes from the low-priority queues into the sweeps.
void prioritize_area(u8 unit, u64 first_block, u64 end_block);
void prioritize_logical_request(const logical_request *lreq);

// A ring for each adapter of the drives that have found it full, to serve them in turn. The second submits for the
// drive whose turn it is, and enters `drive` if that would otherwise be left waiting.
void queue_AQF_waiting_drive(u32 adapter, u32 drive);    // nothing that runs calls it
void dequeue_AQF_waiting_drive(u32 adapter, u32 drive);  // nothing calls it

}  // namespace tarvo
