// Registers, addresses, the kernel log and the teardown.
#include "firmware/runtime/rtos_lin/rtos.h"

#include <cstdio>

#include "driver/entry_points.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/sg_element.h"
#include "firmware/runtime/rtos_lin/teardown.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {

shared<u32> raidstack_sob_logging = 1;

namespace {

constexpr size_t DEBUG_LINE_BYTES = 256;

const cache_adapter_resource &module = drvr_raid_resource_inf.cache_adapter;

// The segment in which `address` lies when segments are measured from `start_of`.
template <typename Start>
const memory_segment *segment_with(u64 address, Start start_of)
{
    for (unsigned i = 0; i < drvr_raid_resource_inf.segment_count; i++) {
        const memory_segment &segment = drvr_raid_resource_inf.segments[i];
        if (segment.virt && address - start_of(segment) < segment.size)
            return &segment;
    }
    return nullptr;
}

size_t pages_of(const sg_element &element)
{
    return div_round_up(element.address % PAGE_SIZE + element.length, PAGE_SIZE);
}

void unmap(void *&mapping)
{
    if (mapping)
        iounmap(mapping);
    mapping = nullptr;
}

}  // namespace

u32 OS_ReadRegisterUlong(const void *address)
{
    return readl(address);
}

void OS_WriteRegisterUlong(void *address, u32 value)
{
    writel(value, address);
}

void *OS_phys_to_virt(u64 physical)
{
    if (const memory_segment *segment = segment_with(physical, [](const memory_segment &it) { return it.phys; }))
        return static_cast<u8 *>(segment->virt) + (physical - segment->phys);
    if (physical - module.phys < module.mem_size)
        return static_cast<u8 *>(module.virt) + (physical - module.phys);
    printk("selmo: OS_phys_to_virt: No match found for phys_addr 0x%p\n", bytes_at(physical));
    return nullptr;
}

u64 OS_virt_to_phys(const void *address)
{
    const auto virtual_start = [](const memory_segment &it) { return address_of(it.virt); };
    if (const memory_segment *segment = segment_with(address_of(address), virtual_start))
        return segment->phys + (address_of(address) - virtual_start(*segment));
    if (const u64 offset = address_of(address) - address_of(module.virt); offset < module.mem_size)
        return module.phys + offset;
    printk("selmo: OS_virt_to_phys: No match found for virt_addr 0x%p\n", address);
    return 0;
}

void *OS_GetCissBufferVirtAddrBuffer(const void *sg_list, u32 count)
{
    const auto *elements = static_cast<const sg_element *>(sg_list);
    if (count == 0)
        return nullptr;
    if (count == 1 || irqs_disabled())
        return vmk_MA2VA(elements[0].address);

    size_t page_count = 0;
    for (u32 i = 0; i < count; i++)
        page_count += pages_of(elements[i]);
    auto *pages = static_cast<u64 *>(vmklnx_kmalloc(page_count * sizeof(u64)));
    if (!pages) {
        printk("%s: Could not get page memory\n", __func__);
        return nullptr;
    }

    u64 *next = pages;
    for (u32 i = 0; i < count; i++) {
        for (size_t page = 0; page < pages_of(elements[i]); page++)
            *next++ = (elements[i].address / PAGE_SIZE + page) * PAGE_SIZE;
    }
    auto *view = static_cast<u8 *>(vmap(pages, page_count));
    vmklnx_kfree(pages);
    return view ? view + elements[0].address % PAGE_SIZE : nullptr;
}

void OS_FreeCissBufferVirtAddrBuffer(void *view, bool mapped)
{
    if (view && mapped && !irqs_disabled())
        vunmap(bytes_at(address_of(view) / PAGE_SIZE * PAGE_SIZE));
}

u64 OS_SetCissBufferPhysAddr(const void *address)
{
    return vmk_VA2MA(address);
}

void linux_printk(const char *text)
{
    if (raidstack_sob_logging)
        printk("%s", text);
}

void OS_DebugPrint(const char *format, ...)
{
    char text[DEBUG_LINE_BYTES];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    printk("%s", text);
}

void free_os_resources()
{
    stop_master_timer();

    printk("%s: Removing mutexes created\n", __func__);
    rm_mutex();
    printk("%s: Freeing dynamic memory\n", __func__);
    free_dm();

    printk("%s: Calling iounmap\n", __func__);
    for (unsigned i = 0; i < drvr_raid_resource_inf.segment_count; i++)
        unmap(drvr_raid_resource_inf.segments[i].virt);
    unmap(drvr_raid_resource_inf.cache_adapter.virt);

    free_byte_pool();
    printk("%s: exiting.\n", __func__);
}

}  // namespace tarvo
