// The kernel's allocators and mappings. All memory comes from machine memory, where a pointer is its own physical
// address. Whatever the module allocates or maps here it must give back before it is unloaded.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr size_t PAGE_SIZE = 4096;

// From the module's heap, aligned to 64 bytes, not cleared; null when the heap is full. They never sleep.
void *vmklnx_kmalloc(size_t size);
void *vmklnx_kzalloc(size_t size);
void vmklnx_kfree(void *block);  // null is allowed

// Whole pages outside the module's heap, not cleared.
void *__vmalloc(size_t size);
void vfree(void *block);

// A contiguous view of scattered pages, given by their physical addresses. Not with interrupts off.
void *vmap(const u64 *pages, size_t count);
void vunmap(void *view);

// Null, and 0, for an address outside machine memory.
void *vmk_MA2VA(u64 physical);
u64 vmk_VA2MA(const void *address);

// Maps memory or a PCI window; null when there is nothing at that address. A window can't be dereferenced: its
// registers are reached through the routines below.
void *ioremap_nocache(u64 physical, size_t size);
void *ioremap(u64 physical, size_t size);
void iounmap(void *mapping);

u8 readb(const void *reg);
u16 readw(const void *reg);
u32 readl(const void *reg);
void writeb(u8 value, void *reg);
void writew(u16 value, void *reg);
void writel(u32 value, void *reg);

inline void *vmk_Memcpy(void *to, const void *from, size_t bytes)
{
    return __builtin_memcpy(to, from, bytes);
}

inline void *vmk_Memset(void *to, int value, size_t bytes)
{
    return __builtin_memset(to, value, bytes);
}

// Copies from any address at all. False, instead of a fault, when part of the range is not readable.
bool probe_kernel_read(void *to, u64 from, size_t bytes);

struct memory_error {
    enum severity { none, corrected, uncorrectable } kind;
    u64 address;
};

// Memory on a device has error correction of its own. This gives the worst that a read of the range runs into.
memory_error check_memory_read(u64 address, size_t bytes);

// For allocators built on these: the address sanitizer, if it runs, reports any access to poisoned bytes.
void poison_memory(const void *start, size_t bytes);
void unpoison_memory(const void *start, size_t bytes);

// Memory that many write at once and whose contents count for nothing: the thread sanitizer overlooks it from now on.
void declare_sink(const void *start, size_t bytes);

// The thread sanitizer, if it runs, overlooks what this thread writes meanwhile. Only for a race whose outcome is
// known to be thrown away.
class tolerated_race {
public:
    explicit tolerated_race(bool possible);
    ~tolerated_race();
    tolerated_race(const tolerated_race &) = delete;

private:
    const bool possible_;
};

// What the system firmware left behind.
bool efi_enabled();
u64 efi_smbios_address();

}  // namespace tarvo
