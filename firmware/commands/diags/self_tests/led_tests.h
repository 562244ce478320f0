// The tests that an operator has to watch: the controller's own LEDs, and those of the shelves' slots. Background task.
#pragma once
#include "platform/types.h"

namespace tarvo {

void diag_execute_LED_test(u16 subtest, u32 seconds);
void diag_execute_enclosure_LED_test(u16 subtest);

}  // namespace tarvo
