// The console's "phy" commands.
#pragma once

namespace tarvo {

// Registers them.
void phy_test_init();

int cli_show_phy_info(int argc, char **argv);

// Lists the paths of drives that have had link errors.
void show_drive_phy_info();

}  // namespace tarvo
