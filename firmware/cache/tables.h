// Building the line tables for a configuration, sharing the write lines out, and lending memory to an expansion.
#pragma once
#include "firmware/cache/hooks.h"

namespace tarvo {

// Task context. Drains the cache and builds empty tables; the last two are the map of uncached volumes. False, and the
// tables stay as they are, when the sizes don't fit the memory, no volume would be cached, or lines are stuck.
[[nodiscard]] bool initialize_cache(u16 read_MiB, u16 write_MiB, u32 uncached_low, u32 uncached_high);

// Once a second: each volume that is being written gets an equal share.
void adjust_vol_max_write_cache_lines();

// Task context. Gives the offset of the data-only area in backed memory, and turns the cache off; NO_CACHE_RAM while
// anything is dirty. The area may be used once `invalidate_pending` is clear.
constexpr u32 NO_CACHE_RAM = ~u32{0};
[[nodiscard]] u32 allocate_cache_ram(u32 *blocks);
void free_cache_ram();

}  // namespace tarvo
