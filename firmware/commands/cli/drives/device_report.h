// The console's reports on the devices, their links and their paths.
#pragma once
#include "firmware/commands/hooks.h"
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void show_pal_device_paths();

// The two lines of column numbers above a map of phys.
void print_phy_ruler(const char *first_margin, const char *second_margin);

// The head of a device's line: index, paths, box, connector and bay.
void print_device_number(unsigned device);

// The chain from the controller down to the device.
void show_pal_detailed_device_path_info(unsigned device, unsigned path);
cli_result cli_show_dev_path_detail(int argc, char **argv);

// The 24-bit hash that stands for a SAS address in frames.
u32 wwn_hash(const u8 wwn[8]);

}  // namespace tarvo
