// What is queued for each drive and what is outstanding at it.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

using elevator_fifo = list_queue<&preq_struct::elevator_down>;

struct physical_drive_data {
    shared<u32> pdd_outstanding;        // raised by `queue_drive_request`, lowered by `PAL_HISR`
    shared<u32> huge_outstanding;       // those of them that have a long time-out
    shared<u32> endless_outstanding;    // host commands among them that may take hours, such as an erase
    shared<u32> downloads_outstanding;  // those of them that carry new firmware for the drive
    shared<u32> pdd_queued;
    shared<u32> submit_calls;  // lets a submitter notice that another has come and found nothing meanwhile

    // The queues, in the order in which they are served. Guarded by `Elevator_Lock`.
    elevator_fifo int_q;         // priority work
    preq_struct *requeued_slot;  // a request that the drive has refused
    elevator_fifo elev_q;        // sorted: the current sweep up to `sweep_end`, then the next
    elevator_fifo spill_q;       // what neither sweep had room for
    elevator_fifo lowP_q;        // cache flushes that nobody waits for
    preq_struct *sweep_end;
    u32 sweep_inserts;
    u32 next_sweep_inserts;

    // Outstanding requests whose latency is watched. Guarded by `preq_timeout_Lock`.
    double_list<&preq_struct::timed_next, &preq_struct::timed_prev> timed;  // the newest first
    shared<u32> oldest_stamp;  // that of `timed.back()`, so that the latency can be judged without the lock

    preq_struct *recovery_request;     // reserved for the test after a bus reset
    shared<bool> reset_check_pending;  // that test has not been answered yet
    shared<bool> reset_seen;           // the drive's cache settings must be looked at again

    // Performance statistics.
    shared<u32> latency_wraps;
    shared<u32> last_completion_time;
};

inline physical_drive_data pdd[MAX_DRIVES];

}  // namespace tarvo
