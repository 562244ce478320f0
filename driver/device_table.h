// The SCSI devices that the driver shows to the kernel, each with the CISS address that its commands carry.
#pragma once
#include "firmware/protocol/ciss.h"
#include "platform/scsi.h"

namespace tarvo {

constexpr unsigned MAX_SCSI_DEVICES = 22;
constexpr u8 RAID_LEVEL_UNKNOWN = 6;

// A physical device that the firmware leaves to the host.
constexpr bool is_exposed_device(const ciss_lun &lun)
{
    return lun[3] == 0;
}

struct tarvo_scsi_dev {
    ciss_lun scsi3addr;
    u8 devtype;
    u8 raid_level;
    u8 device_id[16];
    char model[16];

    // The kernel's address, given when the device enters the table.
    u8 bus;
    u8 target;
    u8 lun;

    bool is_volume() const { return scsi3addr.mode() == CISS_ADDRESS_VOLUME; }
    const char *type_name() const;
    const char *raid_level_name() const;
};

// Entries move when one is removed, so a kernel device is tied to its entry by address and never by pointer.
struct device_table {
    unsigned count;
    tarvo_scsi_dev entries[MAX_SCSI_DEVICES];

    tarvo_scsi_dev *begin() { return entries; }
    tarvo_scsi_dev *end() { return entries + count; }

    // Null when there is none.
    tarvo_scsi_dev *find(const scsi_device &device);
    tarvo_scsi_dev *find(const ciss_lun &address);

    // Null when the table is full.
    tarvo_scsi_dev *append(const tarvo_scsi_dev &entry);
    void remove(tarvo_scsi_dev *entry);
};

}  // namespace tarvo
