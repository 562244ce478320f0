// Console commands that show the port layer's records.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Registers them, and "show dev_path_detail", with the console's "show" and "test" groups.
void pal_cli_init();

cli_result cli_show_palmgr(int argc, char **argv);
cli_result cli_show_pal_device_info(int argc, char **argv);
cli_result cli_show_attached_device_info(int argc, char **argv);
cli_result cli_test_broadcast_expander(int argc, char **argv);

}  // namespace tarvo
