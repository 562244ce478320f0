// What a transformation costs beside a rebuild, which also reads and writes every block once.
#pragma once
#include "bench/yardsticks.h"

namespace tarvo::bench {

// On a machine of its own, with the cache module.
void expansion_rows(const disk_list &disks);

}  // namespace tarvo::bench
