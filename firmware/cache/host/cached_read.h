// A read of the host: served from lines, parked, widened into a fill, or sent on as it is.
#pragma once
#include "firmware/cache/host/host_request.h"

namespace tarvo {

// Global lock held. A read-ahead that is to be sent is left in `linked_request`.
[[nodiscard]] cache_op_status cache_read(logical_request *lreq);

}  // namespace tarvo
