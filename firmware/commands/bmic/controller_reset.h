// The reset of the controller.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Task context. The controller never comes back from it: this returns only when the tasks are told to stop.
void reset_controller(u8 type, bool keep_adapters);

}  // namespace tarvo
