// An allocator for a range of memory that keeps its books outside the range.
#include "firmware/runtime/resource/mem_heap.h"

#include <algorithm>

#include "firmware/base/limits.h"
#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/stall_queue.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

struct mem_heap {
    const char *name;
    u32 bytes;
    u32 descriptor_count;
    xrram_desc *descriptors;
    shared<u32> *stalls;

    OS_SpinLock lock;
    xrram_desc *spare_descriptors;
    xrram_desc *free_blocks;  // by address; no two of them touch
    shared<u32> free_bytes;   // changed under the lock
    stall_queue stalled;
};

namespace {

void retire_descriptor(mem_heap *heap, xrram_desc *descriptor)
{
    *descriptor = {.next = heap->spare_descriptors};
    heap->spare_descriptors = descriptor;
}

xrram_desc *take_first_fit(mem_heap *heap, u32 bytes)
{
    xrram_desc **link = &heap->free_blocks;
    while (*link && (*link)->size < bytes)
        link = &(*link)->next;

    xrram_desc *free = *link;
    if (!free)
        return nullptr;

    xrram_desc *top = heap->spare_descriptors;
    if (free->size == bytes || !top) {
        *link = free->next;
        free->next = nullptr;
        return free;
    }

    heap->spare_descriptors = top->next;
    *top = {.start = free->end - bytes, .end = free->end, .size = bytes};
    free->end = top->start;
    free->size -= bytes;
    return top;
}

void merge_with_next(mem_heap *heap, xrram_desc *block)
{
    xrram_desc *next = block->next;
    if (!next || next->start != block->end)
        return;

    block->next = next->next;
    block->end = next->end;
    block->size += next->size;
    retire_descriptor(heap, next);
}

void insert_free(mem_heap *heap, xrram_desc *block)
{
    xrram_desc *before = nullptr;
    xrram_desc **link = &heap->free_blocks;
    while (*link && (*link)->start < block->start) {
        before = *link;
        link = &before->next;
    }

    block->next = *link;
    *link = block;
    merge_with_next(heap, block);
    if (before)
        merge_with_next(heap, before);
}

u32 largest_free(const mem_heap *heap)
{
    u32 largest = 0;
    for (const xrram_desc *block = heap->free_blocks; block; block = block->next)
        largest = std::max(largest, block->size);
    return largest;
}

// The oldest waiter may want more than will be free before a later one has done its work, so it is the oldest that
// fits. What it leaves may do for another: each task that was woken calls this in its turn.
void wake_next_waiter(mem_heap *heap)
{
    int task;
    {
        spin_guard guard(heap->lock);
        task = heap->stalled.take(largest_free(heap));
    }
    if (task != stall_queue::NOBODY)
        wake_suspended_task(task);
}

// Null when nothing fits. A caller that will wait has then been entered in the queue.
xrram_desc *try_to_allocate(mem_heap *heap, u32 bytes, u32 references, bool wait)
{
    spin_guard guard(heap->lock);
    xrram_desc *block = take_first_fit(heap, bytes);
    if (block) {
        block->free_count = references;
        heap->free_bytes.reset(heap->free_bytes - block->size);
    } else if (wait)
        heap->stalled.enter(bytes);
    return block;
}

// The display, which runs under the heap's lock.

bool list_has(const xrram_desc *list, const xrram_desc *descriptor)
{
    while (list && list != descriptor)
        list = list->next;
    return list != nullptr;
}

bool lists_are_sound(const mem_heap *heap)
{
    u32 steps = 0;
    for (const xrram_desc *spare = heap->spare_descriptors; spare; spare = spare->next)
        if (++steps > heap->descriptor_count)
            return false;

    for (const xrram_desc *a = heap->free_blocks; a && a->next; a = a->next) {
        const xrram_desc *b = a->next;
        if (a->end > b->start) {
            UART_Print(0, "***%s free bufs desc1 (%p - %p/%p) and desc2 (%p - %p/%p) are not sorted properly\n",
                       heap->name, a, a->start, a->end, b, b->start, b->end);
            return false;
        }
    }
    return true;
}

void check_descriptor(const mem_heap *heap, const xrram_desc *block, bool spare, bool free)
{
    if (block->end != block->start + block->size)
        UART_Print(0, "***%s desc %p inconsistent end_addr!\n", heap->name, block);
    if (spare && block->free_count != 0)
        UART_Print(0, "***%s desc %p is unused but free_count!=0\n", heap->name, block);
    if (free && block->free_count != 0)
        UART_Print(0, "***%s desc %p on Free Buffer pool but free_count!=0\n", heap->name, block);
    if (spare || free)
        return;

    for (const xrram_desc *other = heap->free_blocks; other; other = other->next)
        if (other->start < block->end && block->start < other->end)
            UART_Print(0, "***%s free buf (desc %p) overlaps busy buf (desc %p)\n", heap->name, other, block);
}

struct tally {
    u32 bytes;
    u32 descriptors;
};

void print_totals(const mem_heap *heap, tally free, tally busy)
{
    const tally all = {free.bytes + busy.bytes, free.descriptors + busy.descriptors};
    UART_Print(0, "Total free %s: %10u bytes, %8u sect, %u desc\n", heap->name, free.bytes, free.bytes / BLOCK_BYTES,
               free.descriptors);
    UART_Print(0, "Total busy %s: %10u bytes, %8u sect, %u desc\n", heap->name, busy.bytes, busy.bytes / BLOCK_BYTES,
               busy.descriptors);
    UART_Print(0, "Total %s pool: %10u bytes, %8u sect, %u desc\n", heap->name, all.bytes, all.bytes / BLOCK_BYTES,
               all.descriptors);
    if (all.bytes != heap->bytes)
        UART_Print(0, "***%s pool error; original size was %u bytes (%u sectors)\n", heap->name, heap->bytes,
                   heap->bytes / BLOCK_BYTES);
}

void list_descriptors(const mem_heap *heap, unsigned which)
{
    UART_Print(0, "%s Pool\n", heap->name);
    UART_Print(0, " Index   Desc_Ptr   Start_Addr End_Addr   Size(Bytes) Next_Free  Free_Count Free_Desc? Free_Buf?\n");

    tally free_total{}, busy_total{};
    for (u32 i = 0; i < heap->descriptor_count; i++) {
        const xrram_desc *block = &heap->descriptors[i];
        if (cli_check_break_requested()) {
            UART_Print(0, "Output stopped at desc index %u (desc=%p)\n", i, block);
            return;
        }

        const bool spare = block->size == 0;
        const bool free = !spare && list_has(heap->free_blocks, block);
        if (which & (spare || free ? HEAP_SHOW_FREE : HEAP_SHOW_BUSY))
            UART_Print(0, "%8u %10p %10p %10p 0x%08X  %10p %10u %10u %9u\n", i, block, block->start, block->end,
                       block->size, block->next, block->free_count, spare, free);
        check_descriptor(heap, block, spare, free);

        if (!spare) {
            tally &total = free ? free_total : busy_total;
            total.bytes += block->size;
            total.descriptors++;
        }
    }
    print_totals(heap, free_total, busy_total);
}

}  // namespace

mem_heap *mem_heap_init(const char *name, u8 *base, u32 bytes, u32 descriptors, u32 lockup_code, shared<u32> *stalls)
{
    auto *heap = mem_alloc_zeroed<mem_heap>(MEM_LPRAM, MEM_NO_WAIT);
    auto *table = mem_alloc_zeroed<xrram_desc>(MEM_LPRAM, MEM_NO_WAIT, descriptors);
    if (!heap || !table) {
        LOCKUP(lockup_code, 0, nullptr);
        return nullptr;
    }

    heap->name = name;
    heap->bytes = bytes;
    heap->descriptor_count = descriptors;
    heap->descriptors = table;
    heap->stalls = stalls;
    OS_InitializeSpinLock(&heap->lock, RANK_INNER);

    table[0] = {.start = base, .end = base + bytes, .size = bytes};
    heap->free_blocks = &table[0];
    heap->free_bytes = bytes;
    for (u32 i = descriptors - 1; i > 0; i--)
        retire_descriptor(heap, &table[i]);
    return heap;
}

void mem_heap_destroy(mem_heap *heap)
{
    __mem_free(MEM_LPRAM, heap->descriptors);
    __mem_free(MEM_LPRAM, heap);
}

xrram_desc *mem_heap_alloc(mem_heap *heap, u32 bytes, u32 references, bool wait)
{
    if (bytes == 0) {
        LOCKUP(LU_XRRAM_INVALID_XFER_SIZE, 0, nullptr);
        return nullptr;
    }

    xrram_desc *block = try_to_allocate(heap, bytes, references, wait);
    while (!block && wait) {
        if (heap->stalls)
            ++*heap->stalls;
        suspend_for_resource();
        block = try_to_allocate(heap, bytes, references, wait);
        wake_next_waiter(heap);
    }
    return block;
}

u32 mem_heap_free(mem_heap *heap, xrram_desc *block)
{
    u32 freed_bytes = 0;
    bool someone_waits = false;
    {
        spin_guard guard(heap->lock);
        if (block->free_count != 0) {
            if (--block->free_count != 0)
                return 0;
            freed_bytes = block->size;
            heap->free_bytes.reset(heap->free_bytes + freed_bytes);
            insert_free(heap, block);
            someone_waits = !heap->stalled.empty();
        }
    }

    if (freed_bytes == 0)
        LOCKUP(LU_XRRAM_ZERO_FREE_COUNT, 0, nullptr);
    if (someone_waits)
        wake_next_waiter(heap);
    return freed_bytes;
}

u32 mem_heap_avail(mem_heap *heap)
{
    return heap->free_bytes;
}

u32 mem_heap_largest(mem_heap *heap)
{
    spin_guard guard(heap->lock);
    return largest_free(heap);
}

bool mem_heap_fits(mem_heap *heap, u32 blocks, u32 bytes)
{
    spin_guard guard(heap->lock);
    u32 fitting = 0;
    for (const xrram_desc *block = heap->free_blocks; block && fitting < blocks; block = block->next)
        fitting += block->size / bytes;
    return fitting >= blocks;
}

void mem_heap_info(mem_heap *heap, u32 unit_bytes, const char *unit_name)
{
    const u32 free = mem_heap_avail(heap);
    const u32 used = heap->bytes - free;
    UART_Print(0, "%s %10u %10u %10u  %3u%% largest=%10u (%s)\n", heap->name, heap->bytes / unit_bytes,
               used / unit_bytes, free / unit_bytes, static_cast<u32>(u64{used} * 100 / heap->bytes),
               mem_heap_largest(heap) / unit_bytes, unit_name);
}

void mem_heap_show(mem_heap *heap, unsigned which)
{
    spin_guard guard(heap->lock);
    UART_Print(0, "%s_FreeDesc=%p\n", heap->name, heap->spare_descriptors);
    UART_Print(0, "%s_FreeBuf=%p\n", heap->name, heap->free_blocks);
    if (lists_are_sound(heap))
        list_descriptors(heap, which);
    else
        UART_Print(0, "***%s pool error; circular list or not properly sorted\n", heap->name);
}

}  // namespace tarvo
