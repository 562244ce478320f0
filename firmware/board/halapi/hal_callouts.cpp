// What the HAL may ask of the firmware: memory and the console.
#include "firmware/board/halapi/hal_callouts.h"

#include "firmware/commands/hooks.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

bool is_offered(u32 pool)
{
    return pool == MEM_LPRAM || pool == MEM_SHRAM;
}

void *HAL_CO_AllocMem(u32 pool, u32 bytes)
{
    return is_offered(pool) ? __mem_alloc(static_cast<u8>(pool), MEM_NO_WAIT, bytes) : nullptr;
}

void HAL_CO_FreeMem(u32 pool, void *block)
{
    if (is_offered(pool))
        __mem_free(static_cast<u8>(pool), block);
}

}  // namespace

void HAL_CO_Init(hal_callouts *table)
{
    *table = {HAL_CO_AllocMem, HAL_CO_FreeMem};
}

int HAL_CO_CLI_PassThrough(const char *line)
{
    return cli_pass_through(line);
}

}  // namespace tarvo
