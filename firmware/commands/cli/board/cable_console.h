// The console command "mancab", for managed cables and their CPLD.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Gets the whole line.
cli_result cli_mancab(int argc, char **argv);

}  // namespace tarvo
