// An allocator for a range of memory that keeps its books outside the range. SHRAM and XRRAM are one each.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

struct mem_heap;

// One block of a heap, in use or free.
struct xrram_desc {
    xrram_desc *next;
    u8 *start;
    u8 *end;
    u32 size;
    u32 free_count;  // the references that are left
};

// A lock-up with the given code when there is no memory for the books. `stalls` counts the waits, and may be null.
mem_heap *mem_heap_init(const char *name, u8 *base, u32 bytes, u32 descriptors, u32 lockup_code, shared<u32> *stalls);
void mem_heap_destroy(mem_heap *heap);  // nothing calls it

// Takes the top of the first free block that fits, or all of it when the descriptors have run out. With `wait`, which
// is for tasks, it waits for room without the global lock; otherwise the result is null when there is none.
xrram_desc *mem_heap_alloc(mem_heap *heap, u32 bytes, u32 references, bool wait);

// Any context. Drops one reference. Returns the bytes that became free: 0 unless it was the last.
u32 mem_heap_free(mem_heap *heap, xrram_desc *block);

u32 mem_heap_avail(mem_heap *heap);
u32 mem_heap_largest(mem_heap *heap);
bool mem_heap_fits(mem_heap *heap, u32 blocks, u32 bytes);  // so many of this size each

// Prints one line of statistics, in units of `unit_bytes`.
void mem_heap_info(mem_heap *heap, u32 unit_bytes, const char *unit_name);  // nothing that runs calls it

constexpr unsigned HEAP_SHOW_FREE = 0x1;
constexpr unsigned HEAP_SHOW_BUSY = 0x2;

// Lists the chosen descriptors, and reports whatever is inconsistent in any of them.
void mem_heap_show(mem_heap *heap, unsigned which);

}  // namespace tarvo
