// The console's commands for the board, its PCI link and the cache module's NVRAM.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Register "hw board", "pci" and "cache show_nvram".
void board_cli_init();
void pci_bandwidth_init();  // nothing calls it
void cache_nvram_cli_init();

cli_result cli_cache_nvram_show(int argc, char **argv);

}  // namespace tarvo
