// The console's "phy" commands.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Registers them.
void phy_test_init();

cli_result cli_show_phy_info(int argc, char **argv);

// Lists the paths of drives that have had link errors.
void show_drive_phy_info();

cli_result cli_test_phy_error(int argc, char **argv);

}  // namespace tarvo
