// Scattered commands of 4 KiB, each beside one thread that makes the disks' calls itself.
#pragma once
#include "bench/yardsticks.h"

namespace tarvo::bench {

void small_command_rows(const disk_list &disks);

}  // namespace tarvo::bench
