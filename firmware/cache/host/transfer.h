// Copies between the host's buffer and the lines of its request.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Parse task, global lock held, which is given up for the copy. Unlocks the lines, copies in the direction of the
// command and answers the host. The request stays until `cache_logical_complete`.
void xfer_cache_data(logical_request *lreq);

// Only the copy of a part of a write, to lines whose stored maps may name its blocks. None of them is ever half old and
// half new, whenever the power goes. Parse task.
void copy_over_posted_data(logical_request *lreq, u8 *memory, u32 bytes, u32 position);

// Only the copy of a read, from lines that are still marked as being filled. No lock.
void copy_lines_to_host(logical_request *lreq);

}  // namespace tarvo
