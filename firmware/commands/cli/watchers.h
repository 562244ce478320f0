// What the console reports by itself from time to time, once it has been asked to.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// Requests that have waited longer than this on the fine timer are reported. 0 is off.
extern shared<u32> cli_queue_watch_threshold;

// For trying out a parameter: at this interval in seconds the statistics are printed and the parameter is raised by
// one. 0 is off. The other two are set first, under the global lock.
extern shared<u32> cli_bump_interval;
extern shared<u32> *cli_bump_address;
extern const char *cli_bump_description;

// After each poll of the console, until a lock-up.
void cli_run_watchers();

}  // namespace tarvo
