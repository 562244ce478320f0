// Puts the dirty lines that backed memory has preserved back into the tables and the dirty queue.
#pragma once
#include "platform/types.h"

namespace tarvo {

// At the start, with empty tables and the Flush task held. Returns the number of lines. Those of units outside the set
// are left alone. An entry that can't be right is a lock-up: the memory can't be trusted then, and none of it has been
// written yet.
u32 load_cache_status(u64 units);

}  // namespace tarvo
