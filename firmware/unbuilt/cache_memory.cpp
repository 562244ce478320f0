// Stand-in for the cache's memory: there is no module, and no backed memory to read or write.
#include "firmware/cache/cache_memory.h"
#include "firmware/board/hw/cache_module.h"

namespace tarvo {

u32 cache_size_MiB;

bool local_cache_move(u64, u32, void *, u32, bool)
{
    return false;
}

bool check_cache_id()
{
    return false;
}

bool configuration_sig_match()
{
    return false;
}

bool write_config_signature()
{
    return false;
}

bool check_fbwc_restore_brownout_state()
{
    return false;
}

void log_parity_error(u64, u32, u8) {}

}  // namespace tarvo
