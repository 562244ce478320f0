// All that the floors below may tell the start and the stop.
#pragma once
#include "platform/types.h"

namespace tarvo {

// ---- The Parse task runs the second half of the start, because that needs a task's context.

// The task's first act.
void Init_Task();

// ---- The host's flush command may ask for the stop, and its reset of the controller needs one.

// Flushes the cache, pauses the background task and disables the adapter.
void stop_background_ios();

// What the host's flush command asks for beyond the flush. Unknown actions do nothing.
// True when the action has disabled the adapter, so that no drive answers any more.
[[nodiscard]] bool perform_power_action(u8 action);

}  // namespace tarvo
