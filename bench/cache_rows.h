// What the cache gains and what it costs, beside the same commands with it off.
#pragma once
#include "bench/yardsticks.h"

namespace tarvo::bench {

// For a controller without a cache module.
void read_cache_rows(const disk_list &disks);

// It starts a machine of its own, with a module.
void write_back_rows(const disk_list &disks);

}  // namespace tarvo::bench
