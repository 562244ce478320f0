// The SCSI devices that the driver shows to the kernel.
#include "driver/device_table.h"

#include <algorithm>

namespace tarvo {

// Names, finds, adds and removes entries of a fixed array whose first `count` elements are in use,
// without gaps. Nothing here takes a lock; the caller holds the one that guards the table.
const char *tarvo_scsi_dev::type_name() const
{
    return devtype < count_of(scsi_device_types) ? scsi_device_types[devtype] : "Unknown";
}

const char *tarvo_scsi_dev::raid_level_name() const
{
    static constexpr const char *names[RAID_LEVEL_UNKNOWN + 1] = {"0", "4", "1(1+0)", "5", "5+1", "DPX", "UNKNOWN"};
    // Larger values are clamped: 9 gives names[6], "UNKNOWN".
    return names[std::min(raid_level, RAID_LEVEL_UNKNOWN)];
}

tarvo_scsi_dev *device_table::find(const scsi_device &device)
{
    for (tarvo_scsi_dev &entry : *this) {
        if (entry.lun == device.lun && entry.target == device.id && entry.bus == device.channel)
            return &entry;
    }
    return nullptr;
}

tarvo_scsi_dev *device_table::find(const ciss_lun &address)
{
    tarvo_scsi_dev *entry = std::ranges::find(*this, address, &tarvo_scsi_dev::scsi3addr);
    return entry == end() ? nullptr : entry;
}

tarvo_scsi_dev *device_table::append(const tarvo_scsi_dev &entry)
{
    return count < MAX_SCSI_DEVICES ? &(entries[count++] = entry) : nullptr;
}

void device_table::remove(tarvo_scsi_dev *entry)
{
    // Closes the gap: with 5 entries, removing index 1 moves 2 to 4 down to 1 to 3. Pointers to
    // later entries then name their neighbours.
    std::copy(entry + 1, end(), entry);
    count--;
}

}  // namespace tarvo
