// XRRAM: the transfer and XOR buffers, in sectors of 512 bytes, each with a count of its users.
#include "firmware/runtime/resource/xrram.h"

#include <algorithm>

#include "firmware/base/limits.h"
#include "firmware/runtime/console/malloc_log.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

shared<u32> alloc_xrram_stall_count;

namespace {

constexpr u32 BYTES_PER_DESCRIPTOR = 4 * KiB;
constexpr u32 LARGEST_SHARE_DIVISOR = 8;

u8 *xrram_start_address;
u32 xrram_size_in_bytes;
shared<mem_heap *> heap;  // null until XRRAM_Init

u8 *allocate(u32 sectors, xrram_desc **descriptor, u32 references, bool wait, const void *caller)
{
    // An absurd size must not wrap round to one that fits.
    const u32 bytes = std::min(sectors, UINT32_MAX / BLOCK_BYTES) * BLOCK_BYTES;
    xrram_desc *block = mem_heap_alloc(heap, bytes, references, wait);
    *descriptor = block;
    if (!block)
        return nullptr;

    if (malloc_log_enabled)
        log_malloc(true, MEM_XRRAM, block->size, caller, block->start);
    return block->start;
}

}  // namespace

void set_xrram_start_address(u8 *start)
{
    xrram_start_address = start;
}

u32 set_xrram_size_in_bytes(u32 bytes)
{
    xrram_size_in_bytes = round_up(bytes, BLOCK_BYTES);
    return get_xrram_size_in_sectors();
}

u8 *get_xrram_start_address()
{
    return xrram_start_address;
}

u8 *get_xrram_end_address()
{
    return xrram_start_address + xrram_size_in_bytes;
}

u32 get_xrram_size_in_bytes()
{
    return xrram_size_in_bytes;
}

u32 get_xrram_size_in_sectors()
{
    return xrram_size_in_bytes / BLOCK_BYTES;
}

u32 get_xrram_sector_size_in_bytes()
{
    return BLOCK_BYTES;
}

u32 get_xrram_max_alloc_size_in_sectors()
{
    return get_xrram_size_in_sectors() / LARGEST_SHARE_DIVISOR;
}

void XRRAM_Init()
{
    heap = mem_heap_init("XRRAM", xrram_start_address, xrram_size_in_bytes, xrram_size_in_bytes / BYTES_PER_DESCRIPTOR,
                         LU_REQ_EXCESS_COMPLETIONS, &alloc_xrram_stall_count);
}

u8 *XRRAM_Alloc(u32 sectors, xrram_desc **descriptor, u32 references)
{
    assert_task_context();
    return allocate(sectors, descriptor, references, true, __builtin_return_address(0));
}

u8 *XRRAM_Alloc_No_Wait(u32 sectors, xrram_desc **descriptor, u32 references)
{
    return allocate(sectors, descriptor, references, false, __builtin_return_address(0));
}

void XRRAM_Free(xrram_desc *descriptor)
{
    const u8 *start = descriptor->start;
    const u32 freed_bytes = mem_heap_free(heap, descriptor);
    if (freed_bytes != 0 && malloc_log_enabled)
        log_malloc(false, MEM_XRRAM, freed_bytes, __builtin_return_address(0), start);
}

u32 XRRAM_Avail()
{
    return heap ? mem_heap_avail(heap) / BLOCK_BYTES : 0;
}

u32 XRRAM_Largest()
{
    return heap ? mem_heap_largest(heap) / BLOCK_BYTES : 0;
}

bool XRRAM_Fits(u32 buffers, u32 sectors)
{
    return mem_heap_fits(heap, buffers, sectors * BLOCK_BYTES);
}

bool overlapping_xfer_buffer(const xrram_desc *a, const xrram_desc *b)
{
    return a == b || (a->start < b->end && b->start < a->end);
}

void XRRAM_Info()
{
    if (!heap)
        return;
    mem_heap_info(heap, 1, "bytes");
    mem_heap_info(heap, BLOCK_BYTES, "sectors");
}

bool show_xrram_pool(unsigned which)
{
    if (!heap)
        return false;
    UART_Print(0, "XRRAM_Owner=0x0\n");
    mem_heap_show(heap, which);
    return true;
}

}  // namespace tarvo
