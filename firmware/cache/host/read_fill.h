// Reading whole lines from the drives. `read_fill_complete` is in hooks.h.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Parse task, global lock held. Both make a request ready to be sent to the drives. They are false, and it is as it
// was, when the lines would reach beyond the volume, are dirty or being filled, or can't be had.

// Widens a read of the host to its whole lines and some more. Its completion gives the host its share.
[[nodiscard]] bool start_read_fill(logical_request *lreq);

// For a request of the cache's own, which reads whole lines.
[[nodiscard]] bool start_read_ahead(logical_request *read_ahead);

}  // namespace tarvo
