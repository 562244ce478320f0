// The health of backed memory: its test at the start, and the log of its errors. `log_parity_error` is in hooks.h.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/cache/hooks.h"

namespace tarvo {

// Set once the preserved data has been looked at. Errors come in any context.
extern shared<bool> wcxc_error_logging;
extern shared<u32> cache_read_error_count;
extern shared<u32> cache_write_error_count;

// Task context. Destroys what the memory holds, and leaves it zero. A failure sets `ram_write_error`.
void initialize_cache_LFSR();

}  // namespace tarvo
