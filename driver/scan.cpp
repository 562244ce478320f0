// Keeping the kernel's SCSI devices in step with the volumes and the exposed devices that the firmware reports.
#include "driver/scan.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "driver/internal_commands.h"
#include "firmware/protocol/devices/scsi.h"
#include "platform/log.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

constexpr u8 INQUIRY_BYTES = 120;
constexpr u8 IDENTIFICATION_BYTES = 64;
constexpr size_t INQUIRY_MODEL_OFFSET = 16;
constexpr size_t VPD_DEVICE_ID_OFFSET = 8;
constexpr size_t VPD_RAID_LEVEL_OFFSET = 8;

constexpr u8 VOLUME_TARGET = 0;
constexpr u8 FIRST_EXPOSED_TARGET = 1;

struct lun_list {
    be32 list_bytes;
    u8 reserved[4];
    ciss_lun entries[511];

    std::span<const ciss_lun> addresses() const
    {
        return {entries, std::min<size_t>(list_bytes / sizeof(ciss_lun), count_of(entries))};
    }
};
static_assert(sizeof(lun_list) == 4096);

// What one update works on. It is too much for a kernel stack.
struct update {
    lun_list physical;
    lun_list logical;
    device_table found;
    device_table removed;
    device_table added;
};

// ---- Asking the firmware

bool is_shown_type(const ctlr_info *h, u8 type)
{
    switch (type) {
    case SCSI_TYPE_DISK:
        printk("tarvo%d: Disk found[type=%d]\n", h->ctlr, type);
        return true;
    case SCSI_TYPE_OPTICAL:
        printk("tarvo%d: Optical device found[type=%d]\n", h->ctlr, type);
        return true;
    case SCSI_TYPE_PROCESSOR:
        printk("tarvo%d: Processor found[type=%d]\n", h->ctlr, type);
        printk("tarvo%d: Unsupported device type[%d]\n", h->ctlr, type);
        return false;
    case SCSI_TYPE_RAID_CONTROLLER:
        printk("tarvo%d: Controller found[type=%d]\n", h->ctlr, type);
        return false;
    default:
        printk("tarvo%d: bad device found[type=%d]\n", h->ctlr, type);
        return false;
    }
}

// Adds the device to `found` if the kernel is to see it. False when the whole update has to be given up: the firmware
// may be too busy to describe a volume, and that must not be taken for one that has gone.
bool inquire_device(ctlr_info *h, const ciss_lun &address, device_table &found)
{
    u8 data[INQUIRY_BYTES];
    const command_answer standard = send_inquiry(h, address, STANDARD_INQUIRY, data, INQUIRY_BYTES);
    if (standard != command_answer::good) {
        printk("tarvo: inquiry failed\n");
        return standard == command_answer::refused;
    }

    tarvo_scsi_dev device = {address, static_cast<u8>(data[0] & SCSI_TYPE_MASK), RAID_LEVEL_UNKNOWN};
    if (!is_shown_type(h, device.devtype))
        return true;
    memcpy(device.model, data + INQUIRY_MODEL_OFFSET, sizeof(device.model));

    memset(device.device_id, ' ', sizeof(device.device_id));
    if (device.devtype == SCSI_TYPE_DISK) {
        const command_answer page = send_inquiry(h, address, VPD_DEVICE_IDENTIFICATION, data, IDENTIFICATION_BYTES);
        if (page == command_answer::none)
            return false;
        if (page == command_answer::good)
            memcpy(device.device_id, data + VPD_DEVICE_ID_OFFSET, sizeof(device.device_id));
    }

    if (device.is_volume()) {
        if (send_inquiry(h, address, VPD_VOLUME_GEOMETRY, data, INQUIRY_BYTES) != command_answer::good) {
            printk("tarvo: inquiry failed\n");
            return false;
        }
        device.raid_level = data[VPD_RAID_LEVEL_OFFSET];
    }
    found.append(device);
    return true;
}

bool report_luns(ctlr_info *h, u8 opcode, const char *kind, lun_list &list)
{
    if (send_report_luns(h, opcode, &list, sizeof(list)))
        return true;
    printk("tarvo%d: report %s failed\n", h->ctlr, kind);
    return false;
}

bool find_devices(ctlr_info *h, update &work)
{
    if (!report_luns(h, CISS_REPORT_PHYSICAL_LUNS, "physical", work.physical) ||
        !report_luns(h, CISS_REPORT_LOGICAL_LUNS, "logical", work.logical))
        return false;

    // The controller itself counts among the devices, although it is never shown.
    std::span volumes = work.logical.addresses();
    printk("tarvo%d: Found %zu scsi device(s)\n", h->ctlr, volumes.size());
    if (volumes.size() + 1 > MAX_SCSI_DEVICES) {
        printk("<4>tarvo: too many luns %zu\n", volumes.size() + 1);
        volumes = volumes.first(MAX_SCSI_DEVICES - 1);
    }
    printk("tarvo: Number of DVDs found %td\n", std::ranges::count_if(work.physical.addresses(), is_exposed_device));

    for (const ciss_lun &address : volumes) {
        if (!inquire_device(h, address, work.found))
            return false;
    }
    for (const ciss_lun &address : work.physical.addresses()) {
        if (is_exposed_device(address) && work.found.count < MAX_SCSI_DEVICES)
            inquire_device(h, address, work.found);  // one that hangs keeps no volume from being shown
    }
    if (work.found.count < MAX_SCSI_DEVICES)
        inquire_device(h, CISS_CONTROLLER_LUN, work.found);
    return true;
}

// ---- The table. All of it with the controller lock held.

// Volumes are the units of one target. Each exposed device is a target of its own, the lowest that is free.
void assign_kernel_address(device_table &table, tarvo_scsi_dev &device)
{
    device.bus = 0;
    device.lun = device.scsi3addr[0];
    device.target = device.is_volume() ? VOLUME_TARGET : FIRST_EXPOSED_TARGET;
    while (!device.is_volume() && std::ranges::count(table, device.target, &tarvo_scsi_dev::target) != 0)
        device.target++;
}

void remove_missing_entries(ctlr_info *h, update &work)
{
    device_table &table = h->tarvo_scsi;
    for (tarvo_scsi_dev *entry = table.begin(); entry != table.end();) {
        const tarvo_scsi_dev *now = work.found.find(entry->scsi3addr);
        if (now && now->devtype == entry->devtype) {
            entry++;
            continue;
        }

        if (now)
            printk("tarvo%d: %s device changed.\n", h->ctlr, entry->type_name());
        else
            printk("tarvo%d  %s device removed [%016lx]\n", h->ctlr, entry->type_name(), load_be64(&entry->scsi3addr));
        printk("tarvo%d %s setting device b%dt%dl%d for removal.\n", h->ctlr, entry->type_name(), entry->bus,
               entry->target, entry->lun);
        work.removed.append(*entry);
        table.remove(entry);
    }
}

// The table holds nothing that hasn't been found, so it has room for all that has.
void tarvo_scsi_add_entry(ctlr_info *h, tarvo_scsi_dev device, device_table &added)
{
    assign_kernel_address(h->tarvo_scsi, device);
    h->tarvo_scsi.append(device);
    added.append(device);
    printk("tarvo%d: %s device added (b%dt%dl%d).\n", h->ctlr, device.type_name(), device.bus, device.target,
           device.lun);
}

void add_new_entries(ctlr_info *h, update &work)
{
    for (const tarvo_scsi_dev &device : work.found) {
        if (tarvo_scsi_dev *known = h->tarvo_scsi.find(device.scsi3addr)) {
            // The unit may have been deleted and made anew since the last update.
            known->raid_level = device.raid_level;
            memcpy(known->device_id, device.device_id, sizeof(device.device_id));
            memcpy(known->model, device.model, sizeof(device.model));
        } else {
            tarvo_scsi_add_entry(h, device, work.added);
        }
    }
}

// ---- The kernel

void remove_kernel_device(ctlr_info *h, const tarvo_scsi_dev &entry)
{
    scsi_device *device = scsi_device_lookup(h->scsi_host, entry.bus, entry.target, entry.lun);
    if (!device)
        return printk("tarvo%d did not find device b%dt%dl%d for removal.\n", h->ctlr, entry.bus, entry.target,
                      entry.lun);
    scsi_remove_device(device);
    scsi_device_put(device);
}

void add_kernel_device(ctlr_info *h, const tarvo_scsi_dev &entry)
{
    if (scsi_add_device(h->scsi_host, entry.bus, entry.target, entry.lun) == 0)
        return printk("tarvo%d: shost[%p] added b%dt%dl%d\n", h->ctlr, h->scsi_host, entry.bus, entry.target,
                      entry.lun);

    printk("tarvo%d: scsi_add_device of b%dt%dl%d failed.\n", h->ctlr, entry.bus, entry.target, entry.lun);
    spinlock_guard guard(h->lock);
    h->tarvo_scsi.remove(h->tarvo_scsi.find(entry.scsi3addr));
}

// A new device may get the address of one that has gone, so the kernel has to drop the old one first.
void adjust_tarvo_scsi_table(ctlr_info *h, update &work)
{
    {
        spinlock_guard guard(h->lock);
        remove_missing_entries(h, work);
    }
    for (const tarvo_scsi_dev &entry : work.removed)
        remove_kernel_device(h, entry);
    {
        spinlock_guard guard(h->lock);
        add_new_entries(h, work);
    }
    for (const tarvo_scsi_dev &entry : work.added)
        add_kernel_device(h, entry);

    if (work.removed.count + work.added.count == 0)
        printk("tarvo%d: No device changes detected.\n", h->ctlr);
}

void update_devices(ctlr_info *h)
{
    auto *work = static_cast<update *>(vmklnx_kzalloc(sizeof(update)));
    if (!work)
        printk("tarvo%d: Out of memory in %s.\n", h->ctlr, __func__);
    else if (find_devices(h, *work))
        adjust_tarvo_scsi_table(h, *work);
    vmklnx_kfree(work);
}

u32 ask_for_update(ctlr_info *h)
{
    spinlock_guard guard(h->lock);
    return h->updates_asked_for++;
}

bool has_its_turn(ctlr_info *h, u32 number)
{
    spinlock_guard guard(h->lock);
    return h->updates_done == number;
}

void end_update(ctlr_info *h)
{
    {
        spinlock_guard guard(h->lock);
        h->updates_done++;
    }
    wake_up(&h->scan_wait_queue);
}

}  // namespace

// An update that is running may have asked the firmware before the caller's own changes, so it can't stand in for this.
void tarvo_update_disk_devices(ctlr_info *h)
{
    const u32 number = ask_for_update(h);
    wait_event(h->scan_wait_queue, [=] { return has_its_turn(h, number); });
    update_devices(h);
    end_update(h);
}

void tarvo_scan_start(Scsi_Host *host)
{
    tarvo_update_disk_devices(controller_of(host));
}

// The mid-layer asks when tarvo_scan_start has returned.
bool tarvo_scan_finished(Scsi_Host *host, u64 elapsed_ticks)
{
    return true;
}

int tarvo_slave_alloc(scsi_device *device)
{
    tarvo_scsi_dev entry;
    if (copy_device_entry(device, &entry) && entry.devtype == SCSI_TYPE_OPTICAL) {
        printk("tarvo: Setting ODD queue depth to 1\n");
        scsi_adjust_queue_depth(device, 1);
    }
    return 0;
}

bool copy_device_entry(const scsi_device *device, tarvo_scsi_dev *copy)
{
    ctlr_info *h = controller_of(device->host);
    spinlock_guard guard(h->lock);
    const tarvo_scsi_dev *entry = h->tarvo_scsi.find(*device);
    if (entry)
        *copy = *entry;
    return entry != nullptr;
}

}  // namespace tarvo
