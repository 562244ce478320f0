// The console's "local_nvram" commands.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void local_nvram_cli_init();
cli_result local_nvram_cli_show_all(int argc, char **argv);

void local_nvram_cli_show_boot_unit_id();
void local_nvram_cli_show_most();

}  // namespace tarvo
