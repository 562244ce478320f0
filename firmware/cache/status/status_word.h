// The cache's state as the host gets it.
#pragma once
#include "firmware/protocol/bmic/cache_status.h"

namespace tarvo {

struct cache_condition {
    cache_disable_code code;
    cache_status_bits status;
};

// With `report_saved`, a cache that is on reports a code that is still saved. Any context; it keeps the global lock.
cache_condition get_cache_status(bool report_saved);

// The reply of SENSE_CACHE. A loss of data that it reports is not reported again after the next start.
// The Parse task, without the global lock.
cache_status_reply report_cache_status();

}  // namespace tarvo
