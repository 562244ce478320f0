// The test that the cache module keeps its contents when the power goes. What the start and the cache ask of it is in
// commands/hooks.h.
#pragma once
#include "platform/types.h"

namespace tarvo {

bool retention_test_is_offered();

// Background task. The first tells whether the energy source is ready for a fill.
bool diag_data_retention_okay_to_test();
void diag_execute_data_retention_test(u16 subtest);

}  // namespace tarvo
