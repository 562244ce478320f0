// What keeps the cache and the drives in step when a request goes past the cache.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

enum class [[nodiscard]] bypass_outcome{
    may_go,
    must_wait,  // for the flush of its `blocking_line`
    stuck,      // dirty blocks in its range can't be written, though they have been given another try
};

// Parse task, global lock held. Whether the drives have the dirty blocks in the request's range. A write that may go
// has lost its cached blocks, and counts among the writes in flight.
bypass_outcome flush_dirty_blocks(logical_request *lreq);

}  // namespace tarvo
