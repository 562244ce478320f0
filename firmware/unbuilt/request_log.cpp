// Stands in for the console's logs: nothing can switch them on, and they keep nothing.
#include "firmware/runtime/console/request_log.h"

namespace tarvo {

shared<u8> malloc_log_enabled;

void log_lreq(const logical_request *) {}

void log_preq(const preq_struct *, u32) {}

void log_malloc(bool, u8, size_t, const void *, const void *) {}

}  // namespace tarvo
