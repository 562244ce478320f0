// The console's "phy" commands.
#pragma once

namespace tarvo {

// At start-up: the first registers them all but the one of the second.
void phy_test_init();
void phy_bandwidth_init();

int cli_show_phy_info(int argc, char **argv);

// Lists the paths of drives that have had link errors.
void show_drive_phy_info();

}  // namespace tarvo
