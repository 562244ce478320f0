// The firmware's variables that can stand for a number at the console, and the calculator.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

cli_result cli_calc(int argc, char **argv);

}  // namespace tarvo
