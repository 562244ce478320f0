// Mappings of physical addresses, and the register accesses that go through them to a PCI function.
#include <map>
#include <mutex>

#include "platform/internal.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

constexpr u64 WINDOW_SPACING = 64 * KiB;
constexpr size_t MAX_WINDOWS = (MACHINE_MEMORY_END - PCI_WINDOWS_START) / WINDOW_SPACING;

struct window {
    pci_function *function;
    unsigned bar;
    std::atomic<int> mappings;
};

window windows[MAX_WINDOWS];
size_t window_count;

leaf_lock mappings_lock;
std::multimap<u64, size_t> mappings;

window *window_at(u64 address)
{
    const u64 index = (address - PCI_WINDOWS_START) / WINDOW_SPACING;
    return index < window_count ? &windows[index] : nullptr;
}

// The window that takes this access, or null after a fault.
window *checked_window(const void *reg, unsigned width)
{
    preemption_point();
    const u64 address = reinterpret_cast<u64>(reg);
    window *it = window_at(address);
    if (it && it->mappings > 0 && address % width == 0 &&
        address % WINDOW_SPACING + width <= it->function->window_bytes[it->bar])
        return it;
    kernel_fault("register access of %u bytes at %p, which is in no mapped window", width, reg);
    return nullptr;
}

u32 read_register(const void *reg, unsigned width)
{
    window *it = checked_window(reg, width);
    return it ? it->function->read(it->bar, reinterpret_cast<u64>(reg) % WINDOW_SPACING, width) : ~0u;
}

void write_register(void *reg, unsigned width, u32 value)
{
    if (window *it = checked_window(reg, width))
        it->function->write(it->bar, reinterpret_cast<u64>(reg) % WINDOW_SPACING, width, value);
}

// An allocator that the module ran in the memory may have left parts of it poisoned.
void release_memory_mapping(u64 address, size_t bytes)
{
    if (in_reserved_memory(address, bytes))
        unpoison_memory(vmk_MA2VA(address), bytes);
}

void audit_mappings(std::vector<std::string> &leftovers)
{
    std::lock_guard guard(mappings_lock);
    for (const auto &[address, bytes] : mappings)
        leftovers.push_back("a mapping of " + std::to_string(bytes) + " bytes");
}

void forget_mappings()
{
    for (const auto &[address, bytes] : mappings)
        release_memory_mapping(address, bytes);
    mappings.clear();
    for (window &it : windows)
        it.mappings = 0;
}

const kernel_service mapping_service(audit_mappings, forget_mappings);

}  // namespace

u64 place_window(pci_function &function, unsigned bar)
{
    if (window_count == MAX_WINDOWS || function.window_bytes[bar] > WINDOW_SPACING)
        panic("no room for a PCI window of %u bytes", function.window_bytes[bar]);
    windows[window_count].function = &function;
    windows[window_count].bar = bar;
    return PCI_WINDOWS_START + window_count++ * WINDOW_SPACING;
}

void clear_windows()
{
    window_count = 0;
}

void *ioremap(u64 physical, size_t size)
{
    window *registers = window_at(physical);
    if ((!registers && !in_reserved_memory(physical, size)) || injected_failure("ioremap"))
        return nullptr;

    std::lock_guard guard(mappings_lock);
    mappings.emplace(physical, size);
    if (registers)
        registers->mappings++;
    return reinterpret_cast<void *>(physical);
}

void *ioremap_nocache(u64 physical, size_t size)
{
    return ioremap(physical, size);
}

void iounmap(void *mapping)
{
    const u64 address = reinterpret_cast<u64>(mapping);
    std::unique_lock guard(mappings_lock);
    const auto entry = mappings.extract(address);
    guard.unlock();

    if (!entry)
        kernel_fault("%p is unmapped, but is no mapping", mapping);
    else if (window *registers = window_at(address))
        registers->mappings--;
    else
        release_memory_mapping(address, entry.mapped());
}

u8 readb(const void *reg)
{
    return read_register(reg, 1);
}

u16 readw(const void *reg)
{
    return read_register(reg, 2);
}

u32 readl(const void *reg)
{
    return read_register(reg, 4);
}

void writeb(u8 value, void *reg)
{
    write_register(reg, 1, value);
}

void writew(u16 value, void *reg)
{
    write_register(reg, 2, value);
}

void writel(u32 value, void *reg)
{
    write_register(reg, 4, value);
}

}  // namespace tarvo
