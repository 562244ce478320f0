// The console's log of what is allocated and freed.
#include "firmware/runtime/console/malloc_log.h"

#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

shared<u8> malloc_log_enabled;
constinit log_ring<malloc_log_entry> malloc_log(malloc_log_enabled);

void log_malloc(bool allocation, u8 pool, size_t bytes, const void *caller, const void *block)
{
    malloc_log.append({.allocation = allocation,
                       .pool = pool,
                       .task = static_cast<u8>(current_task_id()),
                       .time = OS_LP_Timer(),
                       .caller = caller,
                       .block = block,
                       .bytes = static_cast<u32>(bytes)});
}

}  // namespace tarvo
