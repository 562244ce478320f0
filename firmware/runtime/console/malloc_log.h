// The console's log of what is allocated and freed.
#pragma once
#include "firmware/runtime/console/log_ring.h"

namespace tarvo {

struct malloc_log_entry {
    bool allocation;
    u8 pool;
    u8 task;
    u32 time;  // on the fine timer
    const void *caller;
    const void *block;
    u32 bytes;
};
static_assert(sizeof(malloc_log_entry) == 32);

extern shared<u8> malloc_log_enabled;
extern log_ring<malloc_log_entry> malloc_log;

// Any context, while malloc_log_enabled is set.
void log_malloc(bool allocation, u8 pool, size_t bytes, const void *caller, const void *block);

}  // namespace tarvo
