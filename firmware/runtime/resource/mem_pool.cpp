// Pools of elements of one size, in the heap or in the cache module's memory.
#include "firmware/runtime/resource/mem_pool.h"

#include <algorithm>

#include "firmware/cache/hooks.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// Under the global lock. The books are kept apart from the elements, because a cache module's memory is slow.
struct mem_pool {
    const char *name;
    u32 element_size;
    u32 count;
    u8 *heap_elements;  // null in a cache module, whose memory is not given back piece by piece
    void **trackers;    // those in use first, then the free ones
    u32 slots_used;
    u32 stalls;
    u32 nulls;
};

namespace {

constexpr u32 RETRY_TICKS = 2;

void **find_tracker(mem_pool *pool, const void *element)
{
    void **end = pool->trackers + pool->slots_used;
    void **found = std::find(pool->trackers, end, element);
    return found != end ? found : nullptr;
}

u8 *alloc_elements(mem_pool *pool, u32 region)
{
    const u64 bytes = u64{pool->element_size} * pool->count;
    if (bytes > UINT32_MAX)
        return nullptr;
    if (region == POOL_IN_CACHE_MODULE)
        return static_cast<u8 *>(cmm_alloc(static_cast<u32>(bytes)));
    return pool->heap_elements = mem_alloc_zeroed<u8>(MEM_LPRAM, MEM_NO_WAIT, bytes);
}

}  // namespace

mem_pool *mem_pool_create(const char *name, u32 region, u32 element_size, u32 count)
{
    if (region != POOL_IN_HEAP && region != POOL_IN_CACHE_MODULE) {
        UART_Print(0, "Invalid region for creating memory pool %u\n", region);
        return nullptr;
    }

    auto *pool = mem_alloc_zeroed<mem_pool>(MEM_LPRAM, MEM_NO_WAIT);
    if (!pool) {
        UART_Print(0, "Unable to allocate %zu bytes in LP RAM for pool tracking\n", sizeof *pool);
        return nullptr;
    }
    *pool = {.name = name, .element_size = element_size, .count = count};

    pool->trackers = mem_alloc_zeroed<void *>(MEM_LPRAM, MEM_NO_WAIT, count);
    if (!pool->trackers) {
        UART_Print(0, "Unable to allocate trackers in LP RAM (%u %u %u)\n", region, element_size, count);
    } else if (u8 *elements = alloc_elements(pool, region)) {
        for (size_t i = 0; i < count; i++)
            pool->trackers[i] = elements + i * element_size;
        return pool;
    } else {
        UART_Print(0, "Failed allocating memory pool in region %u\n", region);
    }
    mem_pool_destroy(pool);
    return nullptr;
}

void mem_pool_destroy(mem_pool *pool)
{
    __mem_free(MEM_LPRAM, pool->heap_elements);
    __mem_free(MEM_LPRAM, pool->trackers);
    __mem_free(MEM_LPRAM, pool);
}

void *mem_pool_alloc(mem_pool *pool, bool wait)
{
    interrupts_off lock;
    while (pool->slots_used == pool->count) {
        if (!wait) {
            pool->nulls++;
            return nullptr;
        }
        pool->stalls++;
        interrupts_on unlocked;
        OS_sleep(RETRY_TICKS);
    }
    return pool->trackers[pool->slots_used++];
}

void mem_pool_free(mem_pool *pool, void *element)
{
    if (!pool || !element) {
        UART_Print(0, "Attempted to free from a NULL memory pool or element\n");
        return;
    }

    interrupts_off lock;
    if (void **tracker = find_tracker(pool, element))
        std::swap(*tracker, pool->trackers[--pool->slots_used]);
    else
        UART_Print(0, "Memory pool is corrupt\n");
}

bool mem_pool_find_in_use(mem_pool *pool, const void *element)
{
    interrupts_off lock;
    return find_tracker(pool, element) != nullptr;
}

void mem_pool_print_stats(mem_pool *pool)
{
    interrupts_off lock;
    UART_Print(0, "%s element_size=%u available=%u slots_used=%u stalls=%u nulls=%u\n", pool->name, pool->element_size,
               pool->count - pool->slots_used, pool->slots_used, pool->stalls, pool->nulls);
}

}  // namespace tarvo
