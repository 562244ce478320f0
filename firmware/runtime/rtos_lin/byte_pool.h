// The records of the heaps, which only the console looks at.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct byte_pool_record {
    u32 type;
    const char *name;  // null until the pool is created
};

extern byte_pool_record System_Memory;  // the general heap
extern byte_pool_record Shared_Memory;  // never created: SHRAM has an allocator of its own

}  // namespace tarvo
