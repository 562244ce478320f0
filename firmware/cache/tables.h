// Building the line tables for a configuration, sharing the write lines out, and lending memory to an expansion.
// `initialize_cache` is in hooks.h.
#pragma once
#include "firmware/cache/hooks.h"

namespace tarvo {

// `initialize_cache` with what the record says.
[[nodiscard]] bool initialize_cache_from_record();

// Once a second: each volume that is being written gets an equal share.
void adjust_vol_max_write_cache_lines();

// Task context. Gives the offset of the data-only area in backed memory, and turns the cache off; NO_CACHE_RAM while
// anything is dirty. The area may be used once `invalidate_pending` is clear.
constexpr u32 NO_CACHE_RAM = ~u32{0};
[[nodiscard]] u32 allocate_cache_ram(u32 *blocks);
void free_cache_ram();

}  // namespace tarvo
