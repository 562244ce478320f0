// The console's sets of commands, which bring together the displays and tests of all the firmware.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Each registers the commands of its group.
void cli_show_init();
void cli_set_init();
void cli_test_init();

// These get the whole line: management and SCSI commands, and simulated hot plug.
cli_result cli_bmic(int argc, char **argv);
cli_result cli_ahci(int argc, char **argv);

// Prints each queue's oldest request, if it has waited longer than cli_queue_watch_threshold.
void cli_queue_watch();

}  // namespace tarvo
