// The test of shared RAM.
#pragma once
#include "firmware/protocol/bmic/diagnostics.h"

namespace tarvo {

// Background task. Leaves a result for each subtest that is named.
void diag_execute_memory_test(u16 subtests, u32 iterations);

// True when the word is not as expected. That is printed, and the result gets the address and the value.
[[nodiscard]] bool CheckAndReportError(const volatile u32 *word, u32 expected, diag_result &result);

}  // namespace tarvo
