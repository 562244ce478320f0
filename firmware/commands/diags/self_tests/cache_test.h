// The test of the cache module's memory.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Background task. The cache is drained first, and is off while the test runs.
void diag_execute_cache_test(u16 subtest, u32 iterations);

}  // namespace tarvo
