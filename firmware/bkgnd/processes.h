// Deferred work that the background task runs between its other steps, the newest first.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Returns the percentage of its work that remains: above 0 it is called again in the next pass.
using bkgnd_process_function = int (*)(void *context);

// False without memory.
[[nodiscard]] bool bkgnd_process_schedule(bkgnd_process_function function, void *context);  // nothing calls it

// False when no such process waits.
[[nodiscard]] bool bknd_process_cancel(bkgnd_process_function function, void *context);  // nothing calls it

// Background task. Runs processes until one has work left.
void bknd_process_run();

void cli_bkgnd_process();

// Starts the services that report sensors to the server.
void start_host_services();

}  // namespace tarvo
