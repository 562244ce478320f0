// The driver's records of PCI functions, and what the firmware asks about them.
#include "driver/controller.h"

#include <algorithm>
#include <cstdio>

#include "driver/pci_setup.h"
#include "firmware/base/lock_ranks.h"
#include "firmware/entry_points.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {

// Keeps one record for each kind of board, in a registry indexed by slot, and answers the
// firmware's questions from these records. The get_disk_ routines that read a field follow
// disk_h_ptr unchecked, so they are good only between the start of the firmware and
// free_hba_structure. A count of accesses, together with raid_shutting_down, lets a shutdown wait
// until the host's threads have left the firmware.
ctlr_info *tarvo_hba[REGISTRY_SLOTS];
shared<ctlr_info *> disk_h_ptr;
secondary_adapters adapters;
shared<u32> raid_application_loaded;
shared<u32> raid_shutting_down;

// The driver claims no SAS function, so nothing sets it.
shared<u32> found_sas_adapter;

namespace {

// The order must be that of registry_slot, because the index found here becomes the slot.
constexpr u32 board_of_slot[REGISTRY_SLOTS] = {BOARD_CONTROLLER, BOARD_AHCI_4_PORTS, BOARD_AHCI_6_PORTS,
                                               BOARD_AHCI_8_PORTS};

constexpr u32 NO_ADAPTER_SSID = 0x1234;
constexpr bool iommu_is_enabled = false;

shared<u32> firmware_accesses;

}  // namespace

// The access is counted before raid_shutting_down is read, so the shutdown either sees the count or is seen here.
firmware_access::firmware_access()
{
    firmware_accesses++;
    granted_ = !raid_shutting_down;
}

firmware_access::~firmware_access()
{
    // A refused access was counted too, so the count drops whether or not it was granted.
    firmware_accesses--;
}

// Sleeps between looks. A caller that holds a firmware_access itself would wait for its own count
// forever.
void wait_for_firmware_accesses()
{
    while (firmware_accesses != 0)
        msleep(1);
}

ctlr_info *alloc_hba_structure(pci_dev *pdev)
{
    const u32 board_id = make_board_id(pdev->subsystem_vendor, pdev->subsystem_device);
    printk("%s: board_id = 0x%x\n", __func__, board_id);

    // When nothing matches, find returns the end, and the difference is 4, which is
    // REGISTRY_SLOTS.
    const auto slot = static_cast<registry_slot>(std::ranges::find(board_of_slot, board_id) - board_of_slot);
    if (slot == REGISTRY_SLOTS) {
        printk("%s: Unidentified controller board_id.\n", __func__);
        return nullptr;
    }
    if (tarvo_hba[slot]) {
        printk("%s: A function with this board_id is already claimed.\n", __func__);
        return nullptr;
    }

    // Zeroed memory matters: the fields that say what is held start out as nothing held, so a
    // record can be cleaned up after any step of its setup.
    auto *h = static_cast<ctlr_info *>(vmklnx_kzalloc(sizeof(ctlr_info)));
    if (!h) {
        printk("%s: Could not get memory for controller.\n", __func__);
        return nullptr;
    }
    spin_lock_init(&h->lock, RANK_INNER);
    h->ctlr = slot;
    h->board_id = board_id;
    h->pdev = pdev;
    snprintf(h->devname, sizeof(h->devname), "tarvo%u", slot);
    // The record is published last, with its identity and lock already in place.
    pdev->driver_data = tarvo_hba[slot] = h;
    return h;
}

void free_hba_structure(ctlr_info *h)
{
    h->pdev->driver_data = tarvo_hba[h->ctlr] = nullptr;
    disk_h_ptr.replace(h, nullptr);
    // The slot is emptied but the count stays, so the other adapters keep their indices.
    std::ranges::replace(adapters.adapter, h, nullptr);
    vmklnx_kfree(h);
}

ctlr_info *get_disk_h_ptr()
{
    return disk_h_ptr;
}

u64 get_disk_paddr()
{
    return disk_h_ptr->paddr;
}

void *get_disk_vaddr()
{
    return disk_h_ptr->vaddr;
}

u32 get_disk_board_id()
{
    return disk_h_ptr->board_id;
}

u32 get_disk_num_msix_vectors()
{
    // With MSI or a legacy interrupt the answer is 0, whatever vector_count holds.
    return disk_h_ptr->mode == interrupt_mode::msix ? disk_h_ptr->vector_count : 0;
}

unsigned get_num_secondary_adapters()
{
    return adapters.count;
}

u32 get_secondary_adapter_ssid(unsigned index)
{
    // The bound is the array's size and not the count; an empty slot gives NO_ADAPTER_SSID like an
    // index out of range.
    const ctlr_info *h = index < MAX_SECONDARY_ADAPTERS ? adapters.adapter[index] : nullptr;
    return h ? h->board_id : NO_ADAPTER_SSID;
}

bool tarvo_get_iommu_enabled()
{
    return iommu_is_enabled;
}

u32 get_controller_board_id(const ctlr_info *h)
{
    return h->board_id;
}

pci_dev *get_controller_pcidev(const ctlr_info *h)
{
    return h->pdev;
}

void *get_virtual_address(const ctlr_info *h)
{
    return h->vaddr;
}

void tarvo_fill_out_pci_config_space(const ctlr_info *h, u8 (&copy)[PCI_CONFIG_COPY_BYTES])
{
    for (unsigned offset = 0; offset < PCI_CONFIG_COPY_BYTES; offset++)
        pci_read_config_byte(h->pdev, offset, &copy[offset]);
}

void set_virtual_pal_root(ctlr_info *h, pal_root *root)
{
    h->virtual_pal_root = root;
}

void tarvo_save_isr(ctlr_info *h, adapter_isr routine)
{
    if (!h)
        return printk("tarvo: could not set isr.\n");

    // The routine is replaced before the waits. Whoever comes later finds null, and the waits
    // cover interrupts and host threads that may have picked up the old routine.
    h->isr = routine;
    if (!routine) {
        synchronize_interrupts(h);
        wait_for_firmware_accesses();
    }
}

bool is_host_memory(u64 address, u32 bytes)
{
    // Only the first and last byte are looked up: for 0x1000 and 0x200 bytes, 0x1000 and 0x11FF.
    return vmk_MA2VA(address) && vmk_MA2VA(address + bytes - 1);
}

}  // namespace tarvo
