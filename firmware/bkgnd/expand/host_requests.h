// The host's reads and writes of a volume that is queued or being moved: which layout each goes through, and when.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// A request waits for the chunk, so the background task moves that before anything else, even while it is paused.
bool host_waiting_on_expanding_stripe();

// A request for these blocks would have to wait for the chunk. Only the background task's next step changes the answer.
bool would_wait_for_chunk(unsigned unit, u64 block, u32 count);

// Task context, for a request that is about to go to the drives. The layout that holds its blocks; the old one then
// keeps them until the request completes. Null when the request has been put aside: it is executed again when the
// chunk has moved on. One that its task waits for is never put aside, and the task waits here.
logical_data *logical_request_to_logical_data(logical_request *lreq);

// Global lock held. Null when no request is using an old layout.
const logical_request *newest_in_old_layout();

// ---- For the move, with the global lock held.

bool old_layout_in_use(unsigned unit, u64 block, u64 count);

// Puts all further requests of the unit aside, and returns when none is left in its old layout. Gives the lock up.
void hold_requests(unsigned unit);

// Undoes hold_requests(), if it was called, and has every request that was put aside look again.
void release_requests();

}  // namespace tarvo
