// The lines in which the console shows a setting: when it is asked, and when it has changed one.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void print_diags_options();
void print_max_drive_queue_depth();
void print_cfg_flags();

cli_result cli_show_ris_priority(int argc, char **argv);
cli_result cli_show_bios_flags(int argc, char **argv);

}  // namespace tarvo
