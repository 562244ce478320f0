// The console's numbers, the firmware's variables that can stand for one, and the calculator.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

cli_result cli_calc(int argc, char **argv);

}  // namespace tarvo
