// The console's groups of commands that bring together the displays, settings and tests of all the firmware.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Each registers the commands of its group, but for those that a module registers itself.
void cli_show_init();
void cli_set_init();
void cli_test_init();
void hal_cli_init();

}  // namespace tarvo
