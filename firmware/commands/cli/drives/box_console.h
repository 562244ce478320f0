// Shows the box records on the console.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

cli_result cli_show_box_info(int argc, char **argv);  // nothing calls it
void show_box_info_all();

}  // namespace tarvo
