// What the HAL may ask of the firmware: memory and the console.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Pool 0 is the general heap and pool 1 is SHRAM. Any other has no memory.
struct hal_callouts {
    void *(*alloc_mem)(u32 pool, u32 bytes);
    void (*free_mem)(u32 pool, void *block);
};

void HAL_CO_Init(hal_callouts *table);

// Queues a line for the console, and returns a cli_pass_through_result.
int HAL_CO_CLI_PassThrough(const char *line);  // nothing calls it

}  // namespace tarvo
