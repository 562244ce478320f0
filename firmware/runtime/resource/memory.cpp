// The front end of the firmware's memory: the general heap and SHRAM.
#include "firmware/runtime/resource/memory.h"

#include <bit>

#include "firmware/records/hooks.h"
#include "firmware/runtime/console/malloc_log.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/shram.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u32> alloc_mem_stall_count;

namespace {

constexpr size_t MIN_ALIGNMENT = 8;
constexpr u32 RETRY_DELAY_US = 100;

void *heap_alloc(bool wait, size_t bytes)
{
    for (;;) {
        void *block;
        if (bytes <= UINT32_MAX && OS_byte_allocate(&block, static_cast<u32>(bytes)) == OS_SUCCESS)
            return block;

        ++alloc_mem_stall_count;
        if (!wait)
            return nullptr;

        interrupts_on unlocked;
        if (startup_complete)
            OS_sleep(1);
        else
            OS_StallExecution(RETRY_DELAY_US);
    }
}

void *shram_alloc(bool wait, size_t bytes)
{
    return wait ? SHRAM_Alloc(bytes) : SHRAM_Alloc_No_Wait(bytes);
}

}  // namespace

void *__mem_alloc(u8 pool, bool wait, size_t bytes)
{
    const void *caller = __builtin_return_address(0);
    if (bytes == 0) {
        UART_Print(0, "FAILED: malloc(0) from 0x%lX\n", reinterpret_cast<uintptr_t>(caller));
        LOCKUP(LU_MEM_BAD_ADDR, 0, nullptr);
        return nullptr;
    }

    void *block = pool == MEM_SHRAM ? shram_alloc(wait, bytes) : heap_alloc(wait, bytes);
    if (block && malloc_log_enabled)
        log_malloc(true, pool, bytes, caller, block);
    return block;
}

void __mem_free(u8 pool, void *block)
{
    if (!block)
        return;

    if (malloc_log_enabled) {
        const size_t bytes = pool == MEM_SHRAM ? SHRAM_BlockBytes(block) : OS_byte_size(block);
        log_malloc(false, pool, bytes, __builtin_return_address(0), block);
    }
    if (pool == MEM_SHRAM)
        SHRAM_Free(block);
    else
        OS_byte_free(block);
}

void *mem_alloc_aligned(u8 pool, bool wait, size_t bytes, size_t alignment)
{
    if (alignment < MIN_ALIGNMENT || !std::has_single_bit(alignment)) {
        sob_info("mem_alloc_aligned: Wrong alignment requested size=0x%zx, align=0x%zx, pool=%u\n", bytes, alignment,
                 pool);
        alignment = MIN_ALIGNMENT;
    }

    void *raw = __mem_alloc(pool, wait, bytes + alignment + sizeof raw);
    if (!raw)
        return nullptr;

    // The block's own address is kept just below the one handed out.
    const uintptr_t earliest = reinterpret_cast<uintptr_t>(raw) + sizeof raw;
    auto **aligned = reinterpret_cast<void **>(earliest + alignment - earliest % alignment);
    aligned[-1] = raw;
    return aligned;
}

void mem_free_aligned(u8 pool, void *block)
{
    if (block)
        __mem_free(pool, static_cast<void **>(block)[-1]);
}

void *PAL_CO_AllocMemory(u8 pool, u32 bytes)
{
    if (pool != MEM_LPRAM && pool != MEM_SHRAM)
        return nullptr;

    void *block = __mem_alloc(pool, MEM_NO_WAIT, bytes);
    if (!block && pool == MEM_SHRAM)
        LOCKUP(LU_MEM_BAD_ADDR, 0, nullptr);
    return block;
}

void PAL_CO_FreeMemory(u8 pool, void *block)
{
    if (pool == MEM_LPRAM || pool == MEM_SHRAM)
        __mem_free(pool, block);
}

void *PAL_CO_MemConvert(void *address)
{
    return address;
}

u32 MEM_Avail(u8 pool)
{
    return pool == MEM_SHRAM ? SHRAM_Avail() : pool == MEM_XRRAM ? XRRAM_Avail() : 0;
}

u32 MEM_Largest(u8 pool)
{
    return pool == MEM_SHRAM ? SHRAM_Avail() : pool == MEM_XRRAM ? XRRAM_Largest() : 0;
}

}  // namespace tarvo
