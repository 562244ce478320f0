// The small jobs of the background task: what others have asked it for, and what comes round by the clock.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// In seconds. Set from the console.
extern shared<u32> monitor_tamvex_queue_depth_interval;

// Deferred NVRAM writes, the management processor's commands, predicted failures and spares.
void serve_requests_to_background();

// Writes are posted only as long as there is backup power, so this goes on when the other chores rest.
void watch_backup_power();

// Each chore knows whether it is due. They may wait for drives.
void do_background_chores(u32 now);

}  // namespace tarvo
