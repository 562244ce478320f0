// The Heartbeat task: the firmware's work of every second.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// For the console's test of a lock-up in timer context.
extern shared<u8> force_controller_lockup_in_ISR;

// Creates the master timer, which starts the firmware's clock.
void heartbeat_timer_start();

void Heartbeat_Task();

// For a console line that runs in the task and can be cut short: the next second's work is due, or the stop waits.
[[nodiscard]] bool heartbeat_task_is_awaited();

}  // namespace tarvo
