// A write of the host: posted into write lines and answered at once, parked, or sent through to the drives.
#pragma once
#include "firmware/cache/host/host_request.h"

namespace tarvo {

// Global lock held.
[[nodiscard]] cache_op_status cache_write(logical_request *lreq);

}  // namespace tarvo
