// The front end of the firmware's memory: the general heap and SHRAM. See buffers.h for memory that a scope owns.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

enum memory_pool : u8 {
    MEM_LPRAM = 0,  // the general heap, which no device can reach
    MEM_SHRAM = 1,
    // The rest have numbers only for the statistics and the log.
    MEM_SRAM = 2,
    MEM_XRRAM = 3,
    MEM_LREQS = 4,
    MEM_PREQS = 5,
};

constexpr bool MEM_NO_WAIT = false;
constexpr bool MEM_WAIT = true;

extern shared<u32> alloc_mem_stall_count;

// The memory is not cleared. MEM_WAIT is for tasks; without it the result is null when nothing fits. A wait, and a
// free that ends one, drop the global lock. A size of 0 is a lock-up. Freeing null does nothing.
void *__mem_alloc(u8 pool, bool wait, size_t bytes);
void __mem_free(u8 pool, void *block);

// The alignment is a power of two, at least 8.
void *mem_alloc_aligned(u8 pool, bool wait, size_t bytes, size_t alignment);
void mem_free_aligned(u8 pool, void *block);

// Cleared memory for `count` records.
template <typename T>
T *mem_alloc_zeroed(u8 pool, bool wait, size_t count = 1)
{
    void *block = __mem_alloc(pool, wait, count * sizeof(T));
    return static_cast<T *>(block ? __builtin_memset(block, 0, count * sizeof(T)) : nullptr);
}

// The port layer's memory services. They never wait; running out of SHRAM is a lock-up.
void *PAL_CO_AllocMemory(u8 pool, u32 bytes);
void PAL_CO_FreeMemory(u8 pool, void *block);
void *PAL_CO_MemConvert(void *address);

// Bytes for SHRAM, sectors for XRRAM, 0 for the others.
u32 MEM_Avail(u8 pool);
u32 MEM_Largest(u8 pool);

}  // namespace tarvo
