// The end of a flush: its blocks become clean, or its lines get stuck. `reset_flush_errors` is in hooks.h.
#pragma once
#include "firmware/records/cache_state.h"

namespace tarvo {

extern shared<u32> total_flush_logical_retries;  // the console reads it without the global lock

callback_result flush_request_complete(logical_request *flush, void *, request_status status);

// Any context, global lock held. Has a flush that has failed executed again.
void queue_flush_retry(logical_request *flush);

// Task context.
void dispatch_flush_retries();

// After an uncorrectable error in the cache's memory nothing in it can be trusted. Every volume with dirty lines is
// failed, and the lines are dropped. Task context; may give the global lock up.
void fail_all_dirty_volumes();

}  // namespace tarvo
