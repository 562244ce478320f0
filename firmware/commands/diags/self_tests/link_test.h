// The tests of the links to the drives. Background task; the host's I/O goes on beside them.
#pragma once
#include "platform/types.h"

namespace tarvo {

void diag_execute_SAS_test(u16 subtest);
void diag_execute_SAS_pattern_test(u16 subtest, u32 iterations);

}  // namespace tarvo
