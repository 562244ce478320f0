// The firmware's variables that can stand for a number at the console, and the calculator.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

void show_globals();
cli_result cli_show_pointers(int argc, char **argv);
cli_result cli_set_global(int argc, char **argv);

cli_result cli_calc(int argc, char **argv);

}  // namespace tarvo
