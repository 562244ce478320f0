// The console's commands for its logs of requests and of allocations.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Registers the group "log".
void cli_log_init();

// For the group "show". A log that wraps is stopped by showing it.
cli_result cli_show_lreq_log(int argc, char **argv);
cli_result cli_show_preq_log(int argc, char **argv);
cli_result cli_show_dma_log(int argc, char **argv);
cli_result cli_show_malloc_log(int argc, char **argv);

// For the group "set": which logs are started with the controller.
cli_result cli_set_io_log_params(int argc, char **argv);

}  // namespace tarvo
