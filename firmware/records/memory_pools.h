// The firmware's pools taken together, those of memory and those of requests: making them, and how full they are.
#pragma once
#include "firmware/runtime/resource/memory.h"

namespace tarvo {

// Makes the heap, SHRAM and the request pools. 0, or -1 after a lock-up.
int MEM_Init();

struct mem_info {
    u32 size;
    u32 available;
    u32 largest;
};

void get_mem_info(mem_info *record, u8 pool);
void MEM_Info();

}  // namespace tarvo
