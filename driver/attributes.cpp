// The read-only attributes of the SCSI host and of its devices.
#include "driver/attributes.h"

#include <cerrno>
#include <cstdio>

#include "driver/scan.h"

namespace tarvo {
namespace {

// Turns fields of the driver's records into the text that a reader of an attribute sees. Host
// attributes come from the controller record, under its lock where the value can change; device
// attributes come from a local copy of the table entry, and give -ENODEV when no copy can be had.
// The two tables at the end tie names to functions, and an empty element closes each.
int show_firmware_revision(Scsi_Host *host, char *buffer, size_t size)
{
    ctlr_info *h = controller_of(host);
    spinlock_guard guard(h->lock);
    // The revision fills its array with no terminating zero, so the precision must bound the read.
    // A zero first byte gives an empty file.
    return h->firmware_revision[0] ? snprintf(buffer, size, "%.*s\n", FIRMWARE_REVISION_CHARS, h->firmware_revision)
                                   : 0;
}

int show_commands_outstanding(Scsi_Host *host, char *buffer, size_t size)
{
    ctlr_info *h = controller_of(host);
    spinlock_guard guard(h->lock);
    return snprintf(buffer, size, "%d\n", h->commands_outstanding);
}

int show_transport_mode(Scsi_Host *host, char *buffer, size_t size)
{
    return snprintf(buffer, size, "performant\n");
}

int show_resettable(Scsi_Host *host, char *buffer, size_t size)
{
    return snprintf(buffer, size, "0\n");
}

int show_raid_level(scsi_device *device, char *buffer, size_t size)
{
    tarvo_scsi_dev entry;
    if (!copy_device_entry(device, &entry))
        return -ENODEV;
    // For anything but a volume, raid_level is not consulted.
    return entry.is_volume() ? snprintf(buffer, size, "RAID %s\n", entry.raid_level_name())
                             : snprintf(buffer, size, "N/A\n");
}

int show_lunid(scsi_device *device, char *buffer, size_t size)
{
    tarvo_scsi_dev entry;
    if (!copy_device_entry(device, &entry))
        return -ENODEV;
    // The big-endian load keeps the digits in the order of the address bytes: 01 02 03 04 05 06 07
    // 08 shows as 0x0102030405060708.
    return snprintf(buffer, size, "0x%016lx\n", load_be64(&entry.scsi3addr));
}

int show_unique_id(scsi_device *device, char *buffer, size_t size)
{
    tarvo_scsi_dev entry;
    if (!copy_device_entry(device, &entry))
        return -ENODEV;
    // Two halves of 8 bytes make 32 digits, again in byte order.
    return snprintf(buffer, size, "%016lX%016lX\n", load_be64(entry.device_id), load_be64(entry.device_id + 8));
}

}  // namespace

const host_attribute tarvo_host_attributes[] = {
    {"firmware_revision", show_firmware_revision},
    {"commands_outstanding", show_commands_outstanding},
    {"transport_mode", show_transport_mode},
    {"resettable", show_resettable},
    {},
};

const device_attribute tarvo_device_attributes[] = {
    {"raid_level", show_raid_level},
    {"lunid", show_lunid},
    {"unique_id", show_unique_id},
    {},
};

}  // namespace tarvo
