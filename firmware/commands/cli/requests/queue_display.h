// Where requests wait, and for how long they have.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Of each queue the oldest request or, with "all", every one.
cli_result cli_show_queues(int argc, char **argv);

// Prints each queue's oldest request, if it has waited longer than cli_queue_watch_threshold.
void cli_queue_watch();

}  // namespace tarvo
