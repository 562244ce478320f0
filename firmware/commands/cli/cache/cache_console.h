// The console's view of the cache. Each display holds the global lock throughout, so it shows one moment.
#pragma once
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// "show cache", "show cache_table" and "show cache_check".
cli_result cache_cli_show(int argc, char **argv);
cli_result cli_show_cache_table(int argc, char **argv);
cli_result cli_show_cache_check(int argc, char **argv);

// Registers "hw pic reflash", once the backup layer has found a microcontroller.
void backup_controller_cli_init();

}  // namespace tarvo
