// FLUSH_CACHE: everything that is cached goes to the media, and a system power action follows.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_flush_dirty_cache_buffers(logical_request *lreq);

}  // namespace tarvo
