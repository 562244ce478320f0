// SHRAM: the first 8 MiB of the shared RAM region, for small things that a device must reach.
#include "firmware/runtime/resource/shram.h"

#include <algorithm>

#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/mem_heap.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

u8 *SHRAM_START;

namespace {

// The option ROM's data block lies here.
constexpr size_t RESERVED_BYTES = 4 * KiB;
constexpr u32 DESCRIPTORS = 4096;

struct block_header {
    xrram_desc *descriptor;
};

mem_heap *heap;

void *allocate(size_t bytes, bool wait)
{
    // Anything beyond the size of the whole is as impossible as the whole, and this keeps it within 32 bits.
    const size_t needed = round_up(std::min(bytes, SHRAM_BYTES), sizeof(block_header)) + sizeof(block_header);
    xrram_desc *block = mem_heap_alloc(heap, static_cast<u32>(needed), 1, wait);
    if (!block)
        return nullptr;

    auto *header = reinterpret_cast<block_header *>(block->start);
    header->descriptor = block;
    return header + 1;
}

xrram_desc *descriptor_of(const void *block)
{
    return static_cast<const block_header *>(block)[-1].descriptor;
}

}  // namespace

os_status SHRAM_Init()
{
    heap = mem_heap_init("SHRAM", SHRAM_START + RESERVED_BYTES, SHRAM_BYTES - RESERVED_BYTES, DESCRIPTORS,
                         LU_MEM_ZLPALLOC_FAILED, nullptr);
    return heap ? OS_SUCCESS : OS_ERROR;
}

void *SHRAM_Alloc(size_t bytes)
{
    assert_task_context();
    return allocate(bytes, true);
}

void *SHRAM_Alloc_No_Wait(size_t bytes)
{
    return allocate(bytes, false);
}

void SHRAM_Free(void *block)
{
    mem_heap_free(heap, descriptor_of(block));
}

u32 SHRAM_BlockBytes(const void *block)
{
    return descriptor_of(block)->size - static_cast<u32>(sizeof(block_header));
}

u32 SHRAM_Avail()
{
    return mem_heap_avail(heap);
}

void SHRAM_Info()
{
    UART_Print(0, "Shared Memory Avail %u bytes\n", SHRAM_Avail());
}

}  // namespace tarvo
