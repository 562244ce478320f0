// The cache's state, and where its memory lies.
#include "firmware/records/cache_state.h"

namespace tarvo {

cache_record cache;

u64 wcxc_ram_start;
u32 wcxc_ram_size;
u64 rc_ram_start;
u64 rc_ram_phys_start;
u32 rc_ram_size;
u64 cache_meta_start;
u32 cache_meta_size;
char *cache_name;
bool unsupported_cache_module;
shared<u32> memory_module = MEMORY_MODULE_NOT_BACKED;
shared<u16> wcxc_cache_error_status;
shared<u8> ecc_error_needs_logging;

}  // namespace tarvo
