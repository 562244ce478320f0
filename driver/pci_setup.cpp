// Taking a PCI function into use: its regions, its register window and its interrupts.
#include "driver/pci_setup.h"

#include <algorithm>
#include <span>

#include "firmware/entry_points.h"
#include "platform/kthread.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

constexpr unsigned AHCI_WINDOW = 5;
constexpr u32 LEGACY_IRQ_FLAGS = IRQF_SHARED | IRQF_SAMPLE_RANDOM;

// ---- Interrupt entries

const interrupt_vector &vector_of(void *cookie)
{
    return *static_cast<interrupt_vector *>(cookie);
}

int run_port_driver(const ctlr_info *h, u32 vector)
{
    if (!raid_application_loaded)
        return IRQ_NONE;
    const adapter_isr isr = h->isr;
    pal_root *root = h->virtual_pal_root;
    return isr && root && isr(root, vector) ? IRQ_HANDLED : IRQ_NONE;
}

int do_tarvo_hw_intr(int irq, void *cookie)
{
    return run_port_driver(vector_of(cookie).h, vector_of(cookie).index);
}

int do_tarvo_ioapic_hw_intr(int irq, void *cookie)
{
    return run_port_driver(vector_of(cookie).h, LEGACY_INTERRUPT_VECTOR);
}

int do_tarvo_t48ax_hw_intr(int irq, void *cookie)
{
    if (!raid_application_loaded)
        return IRQ_NONE;

    const interrupt_vector &vector = vector_of(cookie);
    const auto service = vector.h->mode == interrupt_mode::msix ? HAL_LISR_MSIX : HAL_LISR_LEGACY;
    if (service(0, vector.index))
        return IRQ_HANDLED;
    printk("%s: Got here 11\n", __func__);
    return IRQ_NONE;
}

// A poll is no interrupt, so synchronize_interrupts would not wait for it.
int poll_vector(int irq, void *cookie)
{
    const firmware_access access;
    const interrupt_vector &vector = vector_of(cookie);
    if (!access)
        return IRQ_NONE;

    // The controller function's MSI-X service takes the call itself as proof of work. The legacy one asks first.
    return vector.h->ctlr == SLOT_CONTROLLER ? HAL_LISR_LEGACY(0, vector.index) : vector.handler(irq, cookie);
}

// ---- What both kinds of function need

bool enable_function(ctlr_info *h)
{
    h->enabled = pci_enable_device(h->pdev) == 0;
    if (h->enabled)
        pci_set_master(h->pdev);
    return h->enabled;
}

bool request_regions(ctlr_info *h, const char *owner)
{
    h->regions_held = pci_request_regions(h->pdev, owner) == 0;
    return h->regions_held;
}

bool map_window(ctlr_info *h, const pci_resource &window)
{
    const u64 page_offset = window.start % PAGE_SIZE;
    h->mapping = ioremap_nocache(window.start - page_offset, page_offset + window.end - window.start + 1);
    if (!h->mapping)
        return false;
    h->paddr = window.start;
    h->vaddr = static_cast<u8 *>(h->mapping) + page_offset;
    return true;
}

// The number of address bits, or 0.
unsigned set_dma_mask(ctlr_info *h)
{
    if (vmklnx_pci_set_dma_mask(h->pdev, DMA_64BIT_MASK) == 0)
        return 64;
    if (vmklnx_pci_set_dma_mask(h->pdev, DMA_32BIT_MASK) == 0)
        return 32;
    printk("no suitable DMA available\n");
    return 0;
}

// One for each processor; 0 for a function without MSI-X.
unsigned msix_vectors_wanted(const ctlr_info *h)
{
    const unsigned capability = pci_find_capability(h->pdev, PCI_CAP_ID_MSIX);
    u16 control;
    if (!capability || pci_read_config_word(h->pdev, capability + PCI_MSIX_FLAGS, &control) != 0)
        return 0;
    return std::min({num_online_cpus(), (control & PCI_MSIX_FLAGS_QSIZE) + 1u, MAX_VECTORS});
}

// Makes do with as many vectors as the kernel has. 0, or its error.
int enable_msix(ctlr_info *h, int count)
{
    msix_entry entries[MAX_VECTORS];
    for (u16 i = 0; i < MAX_VECTORS; i++)
        entries[i] = {.entry = i};

    int result;
    while ((result = pci_enable_msix(h->pdev, entries, count)) > 0)
        count = result;
    if (result < 0)
        return result;

    h->mode = interrupt_mode::msix;
    h->vector_count = count;
    for (u8 i = 0; i < count; i++)
        h->vectors[i] = {h, i, entries[i].vector};
    return 0;
}

void use_single_vector(ctlr_info *h, interrupt_mode mode)
{
    h->mode = mode;
    h->vector_count = 1;
    h->vectors[0] = {h, 0, h->pdev->irq};
}

bool request_vector(interrupt_vector &vector, irq_handler_t handler, u32 flags)
{
    if (request_irq(vector.irq, handler, flags, vector.h->devname, &vector) != 0)
        return false;
    vector.handler = handler;
    return true;
}

void tarvo_cleanup_irq(ctlr_info *h)
{
    for (interrupt_vector &vector : h->vectors) {
        if (vector.handler)
            free_irq(vector.irq, &vector);
        vector.handler = nullptr;
    }
}

// ---- AHCI functions

void choose_ahci_interrupts(ctlr_info *h)
{
    if (const unsigned wanted = msix_vectors_wanted(h)) {
        printk("%s: ctlr:%d number of msix entries is %d\n", DRIVER_NAME, h->ctlr, wanted);
        const int error = enable_msix(h, wanted);
        if (error == 0)
            return printk("tarvo: using MSIX\n");
        printk("tarvo: MSI-X init failed %d\n", error);
    }
    if (pci_find_capability(h->pdev, PCI_CAP_ID_MSI)) {
        if (pci_enable_msi(h->pdev) == 0) {
            printk("tarvo: Using MSI\n");
            return use_single_vector(h, interrupt_mode::msi);
        }
        printk("tarvo: MSI init failed\n");
    }
    printk("tarvo%d using IOAPIC\n", h->ctlr);
    use_single_vector(h, interrupt_mode::legacy);
}

bool map_ahci_window(ctlr_info *h)
{
    const pci_resource &window = h->pdev->resource[AHCI_WINDOW];
    if (window.start == 0 || window.end == 0) {
        printk("tarvo%d: Cannot get ABAR\n", h->ctlr);
        return false;
    }
    if (!map_window(h, window)) {
        printk("tarvo%d: Cannot map pci memory start[0x%08lx] end[0x%08lx]\n", h->ctlr, window.start, window.end);
        return false;
    }
    return true;
}

bool tarvo_ahci_request_irq(ctlr_info *h)
{
    const bool legacy = h->mode == interrupt_mode::legacy;
    const bool msix = h->mode == interrupt_mode::msix;
    const char *kind = legacy ? "legacy" : msix ? "msix" : "msi";
    const u32 flags = legacy ? LEGACY_IRQ_FLAGS : msix ? IRQF_DISABLED : 0;
    if (legacy)
        printk("tarvo%d: Setting IOAPIC interrupts %d board_id=0x%x\n", h->ctlr, h->vectors[0].irq, h->board_id);
    else
        printk("%s: Setting %s interrupts\n", __func__, kind);

    for (interrupt_vector &vector : std::span(h->vectors, h->vector_count)) {
        if (!request_vector(vector, legacy ? do_tarvo_ioapic_hw_intr : do_tarvo_hw_intr, flags)) {
            if (legacy)
                printk("tarvoUnable to get irq\n");
            else
                printk("tarvo: Unable to get %s irq %d for %s\n", kind, vector.irq, h->devname);
            return false;
        }
        printk("%s: h:%p Got %s irq %d for board id 0x%x name=%s\n", __func__, h, kind, vector.irq, h->board_id,
               h->devname);
    }
    return true;
}

// ---- The controller function

void tarvo_t48ax_interrupt_mode(ctlr_info *h)
{
    if (const unsigned wanted = msix_vectors_wanted(h)) {
        printk("%s: Iniializing MSIX\n", __func__);
        printk("%s: number of msix entries is %d\n", __func__, wanted);
        const int error = enable_msix(h, wanted);
        if (error == 0)
            return;
        printk("%s: MSI-X init failed, err %d, using IOAPIC\n", __func__, error);
        printk("%s: Falling back to IOAPIC\n", __func__);
    } else {
        printk("%s: MSIX not supported on 0x%x, using IOAPIC\n", __func__, h->board_id);
    }
    use_single_vector(h, interrupt_mode::legacy);
}

bool tarvo_get_t48ax_memory_BAR(ctlr_info *h)
{
    const auto &windows = h->pdev->resource;
    const auto *window = std::ranges::find_if(windows, [](const auto &it) { return it.flags & IORESOURCE_MEM; });
    if (window == std::end(windows))
        printk("%s: no memory BAR found for T48ax adapter.\n", __func__);
    else if (!map_window(h, *window))
        printk("%s: Could not map memory BAR\n", __func__);
    else
        return true;
    printk("%s: could not get memory bar\n", __func__);
    return false;
}

// The function raises its first vector, and can do without the others.
bool tarvo_t48ax_request_irq(ctlr_info *h)
{
    const bool msix = h->mode == interrupt_mode::msix;
    if (!msix)
        printk("%s: Setting up IOAPIC interrupts\n", __func__);

    for (u32 i = 0; i < h->vector_count; i++) {
        if (msix)
            printk("%s: Got msix interrupt for h->devname = %s\n", __func__, h->devname);
        if (!request_vector(h->vectors[i], do_tarvo_t48ax_hw_intr, msix ? 0 : LEGACY_IRQ_FLAGS)) {
            printk("%s: Unable to get irq %d for board id 0x%x\n", __func__, h->vectors[i].irq, h->board_id);
            h->vector_count = i;
        }
    }
    if (h->vector_count == 0)
        return false;
    printk("%s: ====>Done with setting up board id 0x%x<====\n", __func__, h->board_id);
    return true;
}

}  // namespace

bool tarvo_ahci_pci_init(ctlr_info *h)
{
    if (!enable_function(h)) {
        printk("tarvo %s: Could not enable device.\n", __func__);
        return false;
    }
    if (!request_regions(h, "tarvow")) {
        printk("tarvo%s: pci_request_regions failure\n", __func__);
        return false;
    }
    printk("tarvo: subsystem vendor id[%x]\n", h->pdev->subsystem_vendor);
    printk("tarvo: subsystem device[%x]\n", h->pdev->subsystem_device);

    choose_ahci_interrupts(h);
    if (!map_ahci_window(h) || !tarvo_ahci_request_irq(h))
        return false;

    const unsigned bits = set_dma_mask(h);
    if (bits != 0)
        printk("%s: Using %ubit DMA for %s\n", __func__, bits, h->devname);
    return bits != 0;
}

bool tarvo_t48ax_adapter_pci_init(ctlr_info *h)
{
    if (!enable_function(h)) {
        printk("%s: pci_enable_device failure on board %x\n", __func__, h->board_id);
        return false;
    }
    if (!request_regions(h, DRIVER_TITLE)) {
        printk("%s: pci_request_regions failure\n", __func__);
        return false;
    }

    tarvo_t48ax_interrupt_mode(h);
    if (!tarvo_get_t48ax_memory_BAR(h))
        return false;

    const unsigned bits = set_dma_mask(h);
    if (bits == 0)
        return false;
    printk("%s: Using %ubit DMA\n", __func__, bits);
    return tarvo_t48ax_request_irq(h);
}

void tarvo_pci_set_master(pci_dev *pdev, bool on)
{
    u16 before;
    if (pci_read_config_word(pdev, PCI_COMMAND, &before) != 0)
        return;
    const u16 after = on ? before | PCI_COMMAND_MASTER : before & ~PCI_COMMAND_MASTER;
    if (after != before)
        pci_write_config_word(pdev, PCI_COMMAND, after);
}

void release_pci_function(ctlr_info *h)
{
    tarvo_cleanup_irq(h);
    if (h->mode == interrupt_mode::msix)
        pci_disable_msix(h->pdev);
    if (h->mode == interrupt_mode::msi)
        pci_disable_msi(h->pdev);
    if (h->mapping)
        iounmap(h->mapping);
    if (h->regions_held)
        pci_release_regions(h->pdev);
    if (h->enabled)
        pci_disable_device(h->pdev);

    h->mode = interrupt_mode::legacy;
    h->mapping = h->vaddr = nullptr;
    h->regions_held = h->enabled = false;
}

void synchronize_interrupts(const ctlr_info *h)
{
    for (const interrupt_vector &vector : h->vectors) {
        if (vector.handler)
            synchronize_irq(vector.irq);
    }
}

void register_poll_handler(ctlr_info *h)
{
    printk("registering poll handler\n");
    vmklnx_scsi_register_poll_handler(h->scsi_host, h->vectors[0].irq, poll_vector, &h->vectors[0]);
}

}  // namespace tarvo
