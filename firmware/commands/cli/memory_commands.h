// The console's commands that show memory at an address that was typed.
#pragma once
#include "firmware/runtime/console/cli.h"
#include "platform/types.h"

namespace tarvo {

// Copies memory that may not be there. False, after saying so, when it isn't.
[[nodiscard]] bool cli_read_memory(void *to, u64 address, size_t bytes);

// In hex, with offsets from 0, for as far as it is there.
void cli_dump_memory(u64 address, u64 bytes);

// Both get the whole line, and show 32-bit words when the command ends in "_dw".
cli_result cli_mem_dump(int argc, char **argv);
cli_result cli_host_mem_dump(int argc, char **argv);

// Shows the physical request at the address.
cli_result cli_print_physical_req(int argc, char **argv);

cli_result cli_show_xrram_pool(int argc, char **argv);

}  // namespace tarvo
