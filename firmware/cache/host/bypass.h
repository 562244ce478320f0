// What keeps the cache and the drives in step when a request goes past the cache.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

enum class [[nodiscard]] bypass_outcome{
    may_go,
    must_wait,  // for the flush of its `blocking_line`
    stuck,      // dirty blocks in its range can't be written, though they have been given another try
};

enum class if_dirty { wait, give_up };

// Parse task, global lock held. Sees to it that the drives have the dirty blocks in the request's range. A write that
// may go has lost its cached blocks, and counts among the writes in flight. A wait unlocks the request's lines and
// gives the lock up.
bypass_outcome flush_dirty_blocks(logical_request *lreq, if_dirty choice);

// The same with a wait, for a command that doesn't come through the cache. False when lines are stuck.
[[nodiscard]] bool invalidate_cache_for_big_request(logical_request *lreq);

}  // namespace tarvo
