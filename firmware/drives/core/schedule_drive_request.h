// Decides when a chain of drive requests may go, and to which drive each of them goes.
#pragma once
#include "firmware/base/list.h"
#include "firmware/base/records.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

// Any context. Waits for the stripe lock if asked to, then for the moves into the chain's buffers, then dispatches
// the requests linked through `next_request`. They are no longer the caller's: they may be complete and freed when
// it returns.
void schedule_drive_request(preq_struct *first, bool lock_needed);

// The later stages of the same.
void schedule_locked_drive_request(preq_struct *first);
void queue_all_requests(preq_struct *first);

// Chains that wait for moves. Guarded by the global lock.
extern double_list<&preq_struct::next_free, &preq_struct::prev_dma_wait> wait_physical;

}  // namespace tarvo
