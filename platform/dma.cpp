// DMA mappings. A bus address is the physical one; what is kept is which pages a device may reach.
#include <algorithm>
#include <cstring>

#include "platform/internal.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

constexpr dma_addr_t DMA_MAPPING_FAILED = 0;

std::atomic<u16> page_mappings[(RESERVED_MEMORY_START - MACHINE_MEMORY_START) / PAGE_SIZE];
std::atomic<long> window_mappings;  // of reserved memory

// Calls `visit` with the count of every page of a range in kernel memory, until it says false.
template <typename Visit>
bool every_page(u64 address, size_t bytes, Visit visit)
{
    const u64 offset = address - MACHINE_MEMORY_START;
    for (u64 page = offset / PAGE_SIZE; page * PAGE_SIZE < offset + bytes; page++) {
        if (!visit(page_mappings[page]))
            return false;
    }
    return true;
}

bool is_mapped(u64 address, size_t bytes)
{
    return in_kernel_memory(address, bytes) &&
           every_page(address, bytes, [](auto &count) { return count.load(std::memory_order_relaxed) != 0; });
}

void count_mapping(u64 address, size_t bytes, int change)
{
    if (in_kernel_memory(address, bytes))
        every_page(address, bytes,
                   [=](auto &count) { return count.fetch_add(change, std::memory_order_relaxed), true; });
    else
        window_mappings.fetch_add(change, std::memory_order_relaxed);
}

dma_addr_t map_range(void *buffer, size_t bytes)
{
    const u64 address = reinterpret_cast<u64>(buffer);
    if (!in_kernel_memory(address, bytes) && !in_reserved_memory(address, bytes)) {
        kernel_fault("%zu bytes at %p are mapped for DMA, but are not machine memory", bytes, buffer);
        return DMA_MAPPING_FAILED;
    }
    count_mapping(address, bytes, +1);
    return address;
}

void unmap_range(dma_addr_t address, size_t bytes)
{
    if (is_mapped(address, bytes) || in_reserved_memory(address, bytes))
        count_mapping(address, bytes, -1);
    else
        kernel_fault("%zu bytes at %#lx are unmapped, but are not mapped for DMA", bytes, address);
}

void audit_dma(std::vector<std::string> &leftovers)
{
    const auto is_mapped = [](const std::atomic<u16> &count) { return count != 0; };
    if (const long left = window_mappings + std::ranges::count_if(page_mappings, is_mapped))
        leftovers.push_back("DMA mappings of " + std::to_string(left) + " pages");
}

void forget_dma()
{
    window_mappings = 0;
    memset(static_cast<void *>(page_mappings), 0, sizeof(page_mappings));
}

const kernel_service dma_service(audit_dma, forget_dma);

}  // namespace

void *pci_function::dma_target(dma_addr_t address, size_t bytes) const
{
    if (bus_master && (in_reserved_memory(address, bytes) || is_mapped(address, bytes)))
        return reinterpret_cast<void *>(address);
    kernel_fault("DMA of %zu bytes at %#lx, %s", bytes, address,
                 bus_master ? "which is not mapped" : "by a function that is no bus master");
    return nullptr;
}

int vmklnx_pci_set_dma_mask(pci_dev *, u64)
{
    // All of machine memory lies below 2 GiB, so any mask will do.
    return injected_failure("vmklnx_pci_set_dma_mask") ? -EIO : 0;
}

void *dma_alloc_coherent(pci_dev *, size_t size, dma_addr_t *bus_address)
{
    void *block = __vmalloc(size);
    if (!block)
        return nullptr;
    *bus_address = map_range(block, size);
    return memset(block, 0, size);
}

void dma_free_coherent(pci_dev *, size_t size, void *block, dma_addr_t bus_address)
{
    unmap_range(bus_address, size);
    vfree(block);
}

dma_addr_t dma_map_single(pci_dev *, void *buffer, size_t size, dma_data_direction)
{
    return injected_failure("dma_map_single") ? DMA_MAPPING_FAILED : map_range(buffer, size);
}

void dma_unmap_single(pci_dev *, dma_addr_t bus_address, size_t size, dma_data_direction)
{
    unmap_range(bus_address, size);
}

bool dma_mapping_error(dma_addr_t bus_address)
{
    return bus_address == DMA_MAPPING_FAILED;
}

int dma_map_sg(pci_dev *dev, scatterlist *list, int count, dma_data_direction direction)
{
    if (injected_failure("dma_map_sg"))
        return 0;
    for (int i = 0; i < count; i++) {
        list[i].dma_address = map_range(list[i].address, list[i].length);
        if (dma_mapping_error(list[i].dma_address)) {
            dma_unmap_sg(dev, list, i, direction);
            return 0;
        }
    }
    return count;
}

void dma_unmap_sg(pci_dev *, scatterlist *list, int count, dma_data_direction)
{
    for (int i = 0; i < count; i++)
        unmap_range(list[i].dma_address, list[i].length);
}

}  // namespace tarvo
