// Decides when a chain of drive requests may go, and to which drive each of them goes.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Any context. Waits for the stripe lock if asked to, then for the moves into the chain's buffers, then dispatches
// the requests linked through `next_request`. They are no longer the caller's: they may be complete and freed when
// it returns.
void schedule_drive_request(preq_struct *first, bool lock_needed);

// The later stages of the same.
void schedule_locked_drive_request(preq_struct *first);
void queue_all_requests(preq_struct *first);

// Chains that wait for moves, linked through `next_free`. Guarded by the global lock.
extern preq_struct *wait_physical_head;
extern preq_struct *wait_physical_tail;

}  // namespace tarvo
