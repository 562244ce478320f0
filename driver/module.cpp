// The module's entry and exit, and the three PCI drivers that claim the board's functions.
//
// The AHCI functions are probed first. When the board has a controller function they wait for it, and the firmware
// that it starts takes them over. Without one, an AHCI function with enough ports starts the firmware itself.
#include "platform/module.h"

#include <cerrno>

#include "driver/cache_function.h"
#include "driver/disk_adapter.h"
#include "driver/pci_setup.h"
#include "driver/vpal_glue.h"
#include "firmware/entry_points.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {

raidstack_entries raidstack;

namespace {

constexpr int PROBE_FAILED = -1;

int heap_initial = 1 * MiB;
int heap_max = 128 * MiB;

constexpr pci_device_id controller_ids[] = {{0xF1A7, 0x193F, 0xF1A7, 0x3381}, {}};
constexpr pci_device_id cache_ids[] = {{0xF1A8, 0x005F, 0xF1A8, 0x005F}, {}};
constexpr pci_device_id ahci_ids[] = {
    {0x8086, 0xA107, 0xF1A8, 0x00C0},
    {0x8086, 0xA106, 0xF1A8, 0x00C0},
    {0x8086, 0x8D06, 0xF1A8, 0x009C},
    {0x8086, 0x8D66, 0xF1A8, 0x009D},
    {},
};

// ---- Removal

// A firmware that would not stop may still use the record of any function, its window and its interrupts.
void tarvo_remove_ctlr(ctlr_info *h)
{
    if (h == disk_h_ptr) {
        if (h->ctlr != SLOT_CONTROLLER)
            printk("%s: shutting down raidstack\n", __func__);
        tarvo_shutdown_raidstack_and_cleanup(h);
        unregister_scsi_driver(h);
    }
    if (firmware_left_running())
        return;
    release_pci_function(h);
    free_hba_structure(h);
}

void tarvo_ctlr_remove_one(pci_dev *pdev)
{
    auto *h = static_cast<ctlr_info *>(pdev->driver_data);
    printk("%s: Starting. board_id = 0x%x\n", __func__, h->board_id);
    printk("%s: pdev_disk = %p\n", __func__, pdev);
    printk("%s: h=%p\n", __func__, h);
    tarvo_remove_ctlr(h);
}

void tarvo_ahci_remove_one(pci_dev *pdev)
{
    tarvo_remove_ctlr(static_cast<ctlr_info *>(pdev->driver_data));
}

// The system is going down with programs still running: the SCSI host and the proc file stay, and so the record.
void shut_down_disk_adapter(ctlr_info *h)
{
    tarvo_shutdown_raidstack_and_cleanup(h);
    if (!firmware_left_running())
        release_pci_function(h);
}

void tarvo_ctlr_shutdown(pci_dev *pdev)
{
    auto *h = static_cast<ctlr_info *>(pdev->driver_data);
    printk("%s: Starting board_id=0x%x.\n", __func__, h->board_id);
    printk("%s: 0x%x - Shutting down raidstack.\n", __func__, h->board_id);
    shut_down_disk_adapter(h);
}

// A function that the firmware has taken over must serve the final flush, whenever that comes.
void tarvo_ahci_shutdown(pci_dev *pdev)
{
    if (pdev->driver_data == disk_h_ptr)
        shut_down_disk_adapter(disk_h_ptr);
}

// ---- Probes

// 0 with the record, or the probe's error.
int claim_function(pci_dev *pdev, const char *probe, ctlr_info **h)
{
    if (!efi_enabled()) {
        printk("tarvo: EFI is not enabled, turn on efi\n");
        return -ENODEV;
    }
    *h = alloc_hba_structure(pdev);
    if (!*h) {
        printk("%s: Could not get hba pointer\n", probe);
        return -ENOMEM;
    }
    return 0;
}

bool pci_discovery_storage_adapter(const pci_device_id &id)
{
    printk("%s: Looking for 0x%x 0x%x 0x%x 0x%x\n", __func__, id.vendor, id.device, id.subvendor, id.subdevice);
    if (pci_get_subsys(id.vendor, id.device, id.subvendor, id.subdevice))
        return true;
    printk("%s: Returning NULL\n", __func__);
    return false;
}

unsigned ports_of(const ctlr_info *h)
{
    return h->ctlr == SLOT_AHCI_4_PORTS ? 4 : h->ctlr == SLOT_AHCI_6_PORTS ? 6 : 8;
}

int tarvo_ahci_init_one(pci_dev *pdev, const pci_device_id *)
{
    ctlr_info *h;
    if (const int error = claim_function(pdev, __func__, &h))
        return error;

    const bool has_controller = pci_discovery_storage_adapter(controller_ids[0]);
    if (tarvo_ahci_pci_init(h)) {
        printk("%s: Initialized ahci %u port adapter\n", __func__, ports_of(h));
        if (has_controller) {
            printk("%s: T48ax found, allowing it to control ahci devices.\n", __func__);
            return 0;
        }
        if (h->ctlr == SLOT_AHCI_4_PORTS)
            printk("tarvo: Need a AHCI6 or AHCI8 when no T48ax is present\n");
        else if (start_disk_adapter(h))
            return 0;
    }
    tarvo_remove_ctlr(h);
    return -ENODEV;
}

int tarvo_ctlr_init_one(pci_dev *pdev, const pci_device_id *)
{
    ctlr_info *h;
    if (const int error = claim_function(pdev, __func__, &h))
        return error;

    if (tarvo_t48ax_adapter_pci_init(h) && start_disk_adapter(h))
        return 0;
    tarvo_remove_ctlr(h);
    return PROBE_FAILED;
}

int tarvo_cache_init_one(pci_dev *pdev, const pci_device_id *)
{
    if (efi_enabled() && has_cache_memory(pdev))
        return claim_cache_function(pdev) ? 0 : -ENODEV;

    // The registry has no slot for a cache module, so this refuses it.
    ctlr_info *h;
    return claim_function(pdev, __func__, &h);
}

int tarvo_suspend(pci_dev *)
{
    return -ENOSYS;
}

int tarvo_resume(pci_dev *)
{
    return -ENOSYS;
}

constexpr pci_driver cache_driver = {
    .name = "tarvoc",
    .id_table = cache_ids,
    .probe = tarvo_cache_init_one,
    .remove = release_cache_function,
    .suspend = tarvo_suspend,
    .resume = tarvo_resume,
};

constexpr pci_driver ahci_driver = {
    .name = "tarvow",
    .id_table = ahci_ids,
    .probe = tarvo_ahci_init_one,
    .remove = tarvo_ahci_remove_one,
    .shutdown = tarvo_ahci_shutdown,
    .suspend = tarvo_suspend,
    .resume = tarvo_resume,
};

constexpr pci_driver controller_driver = {
    .name = "tarvog",
    .id_table = controller_ids,
    .probe = tarvo_ctlr_init_one,
    .remove = tarvo_ctlr_remove_one,
    .shutdown = tarvo_ctlr_shutdown,
    .suspend = tarvo_suspend,
    .resume = tarvo_resume,
};

// ---- The module

void interrupt_control(u32 request, u32 vector)
{
    switch (request) {
    case INTERRUPTS_DISABLE:
        OS_int_global_disable();
        break;
    case INTERRUPTS_ENABLE:
        OS_int_global_enable();
        break;
    case INTERRUPT_SERVICE_VECTOR:
        // Nothing depends on whether there was work.
        (void)PAL_LISR(0, vector);
        break;
    case INTERRUPT_SERVICE_LEGACY:
        // Nothing depends on whether there was work.
        (void)PAL_LISR(0, LEGACY_INTERRUPT_VECTOR);
        break;
    case INTERRUPT_NOTHING:
        break;
    default:
        printk("tarvo: interrupt_control: Unknown flag of %d\n", request);
    }
}

int init_module()
{
    raidstack = {CISS_NewCommand, interrupt_control, stop_background_ios, raid_application_define};
    initialize_pal();

    const pci_driver *const drivers[] = {&cache_driver, &ahci_driver, &controller_driver};
    for (size_t registered = 0; registered < count_of(drivers); registered++) {
        if (const int error = pci_register_driver(drivers[registered])) {
            while (registered-- > 0)
                pci_unregister_driver(drivers[registered]);
            return error;
        }
    }
    return 0;
}

// Whichever function has started the firmware goes before those that its final flush needs.
void cleanup_module()
{
    pci_unregister_driver(&controller_driver);
    pci_unregister_driver(&ahci_driver);
    pci_unregister_driver(&cache_driver);
}

constexpr module_parameter parameters[] = {
    {"heap_initial", &heap_initial, "Initial heap size allocated for the driver."},
    {"heap_max", &heap_max, "Maximum attainable heap size for the driver."},
    {},
};

}  // namespace

const module_descriptor this_module = {DRIVER_NAME, parameters, &heap_initial, &heap_max, init_module, cleanup_module};

}  // namespace tarvo
