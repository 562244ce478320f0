// "ahci": takes a disk away and brings it back, without anybody touching it.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Gets the whole line.
cli_result cli_ahci_handler(int argc, char **argv);

}  // namespace tarvo
