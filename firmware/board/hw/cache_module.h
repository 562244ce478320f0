// The plug-in module that carries the cache's backed memory.
#pragma once
#include "platform/types.h"

namespace tarvo {

void cache_module_init();
[[nodiscard]] bool cache_module_start();
u32 cache_module_size_MiB();
bool cache_module_has_nvram();
bool cache_module_fbwc_solution();

}  // namespace tarvo
