// The cache module's PCI function.
#include "driver/cache_function.h"

#include "driver/disk_adapter.h"
#include "firmware/entry_points.h"
#include "firmware/protocol/devices/cache_module.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

// Claims a single cache module, maps its registers and passes its memory errors to the firmware.
// All state is in one record, which take_resources fills step by step and release_cache_function
// undoes as far as it was filled, so a failed claim and a removal share one path. The module's
// memory is mapped separately, when describe_cache_function is called.
constexpr char OWNER[] = "tarvoc";

// Each field says what is held.
struct cache_function {
    pci_dev *pdev;
    bool regions_held;
    u8 *registers;
    bool irq_requested;
};
cache_function module;

u32 memory_bytes(const pci_dev *pdev)
{
    const pci_resource &window = pdev->resource[MODULE_MEMORY_BAR];
    // The end address is inclusive: a window from 0x80000000 to 0xBFFFFFFF has 0x40000000 bytes. A
    // window that isn't memory counts as 0.
    return window.flags & IORESOURCE_MEM ? static_cast<u32>(window.end - window.start + 1) : 0;
}

// The line stays up until the error is acknowledged, whether or not the firmware is there to hear of it.
int do_tarvo_cache_intr(int, void *)
{
    const u32 severity = readl(module.registers + MODULE_ERROR_SEVERITY);
    // The line is shared, so the interrupt may be another device's.
    if (severity == MODULE_NO_ERROR)
        return IRQ_NONE;

    const u32 offset = readl(module.registers + MODULE_ERROR_OFFSET);
    writel(severity, module.registers + MODULE_ERROR_SEVERITY);
    // The stop clears this flag and then calls synchronize_cache_interrupt, so a handler either
    // sees 0 here or is waited for.
    if (raid_application_loaded)
        HAL_LISR_MemoryError(severity, offset);
    return IRQ_HANDLED;
}

bool take_resources(pci_dev *pdev)
{
    if (pci_enable_device(pdev) != 0)
        return false;
    // Set only once the function is enabled: a non-null pdev tells the release to disable it, and
    // other callers that a module is present.
    module.pdev = pdev;
    module.regions_held = pci_request_regions(pdev, OWNER) == 0;
    if (!module.regions_held)
        return false;
    module.registers =
        static_cast<u8 *>(ioremap_nocache(pdev->resource[MODULE_REGISTER_BAR].start, MODULE_REGISTER_BYTES));
    if (!module.registers)
        return false;
    // The registers must be mapped by now, because on a shared line the handler can run at once.
    module.irq_requested = request_irq(pdev->irq, do_tarvo_cache_intr, IRQF_SHARED, OWNER, &module) == 0;
    return module.irq_requested;
}

}  // namespace

bool has_cache_memory(const pci_dev *pdev)
{
    return pdev->resource[MODULE_REGISTER_BAR].flags & IORESOURCE_MEM && memory_bytes(pdev) != 0;
}

bool claim_cache_function(pci_dev *pdev)
{
    if (module.pdev) {
        printk("%s: A cache module is already claimed.\n", __func__);
        return false;
    }
    if (!take_resources(pdev)) {
        printk("%s: Could not set up the cache module\n", __func__);
        release_cache_function(pdev);
        return false;
    }

    writel(MODULE_RESET, module.registers + MODULE_COMMAND);
    writel(1, module.registers + MODULE_INTERRUPT_ENABLE);
    printk("%s: cache module with %u MiB\n", DRIVER_NAME, static_cast<u32>(memory_bytes(pdev) / MiB));
    return true;
}

void release_cache_function(pci_dev *pdev)
{
    // Tasks that didn't stop may still use the module, so everything stays held, and a later claim
    // is refused.
    if (firmware_left_running())
        return;

    if (module.irq_requested) {
        // The module is silenced while its handler is still there to acknowledge an error. A
        // requested interrupt implies mapped registers.
        writel(0, module.registers + MODULE_INTERRUPT_ENABLE);
        free_irq(pdev->irq, &module);
    }
    if (module.registers)
        iounmap(module.registers);
    if (module.regions_held)
        pci_release_regions(pdev);
    if (module.pdev)
        pci_disable_device(pdev);
    module = {};
}

cache_adapter_resource describe_cache_function()
{
    if (!module.pdev)
        return {};

    const u64 address = module.pdev->resource[MODULE_MEMORY_BAR].start;
    const u32 bytes = memory_bytes(module.pdev);
    void *mapping = ioremap_nocache(address, bytes);
    if (!mapping) {
        printk("%s: Could not map the cache module's memory\n", DRIVER_NAME);
        return {};
    }
    // The register mapping is only lent: release_cache_function unmaps it.
    return {.mem_size = bytes, .virt = mapping, .phys = address, .metadata_size = bytes, .registers = module.registers};
}

void synchronize_cache_interrupt()
{
    if (module.irq_requested)
        synchronize_irq(module.pdev->irq);
}

}  // namespace tarvo
