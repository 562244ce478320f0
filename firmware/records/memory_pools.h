// The firmware's pools taken together, those of memory and those of requests: making them, and how full they are.
#pragma once
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// Makes the heap, SHRAM and the request pools. OS_ERROR after a lock-up.
os_status MEM_Init();

struct mem_info {
    u32 size;
    u32 available;
    u32 largest;
};

void get_mem_info(mem_info *record, u8 pool);
void MEM_Info();

}  // namespace tarvo
