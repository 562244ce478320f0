// The console's logs of completed requests and of allocations.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

extern shared<u8> malloc_log_enabled;

// Any context, while IoPathVars.logical_logging or request_logging is set. The time is the fine timer's.
void log_lreq(const logical_request *lreq);
void log_preq(const preq_struct *preq, u32 completion_time);

// While malloc_log_enabled is set. Takes the global lock.
void log_malloc(bool allocation, u8 pool, size_t bytes, const void *caller, const void *block);

}  // namespace tarvo
