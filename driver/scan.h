// Keeping the kernel's SCSI devices in step with the volumes and the exposed devices that the firmware reports.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// Sleeps. Updates wait for each other, whoever asks for them.
void tarvo_update_disk_devices(ctlr_info *h);

void tarvo_scan_start(Scsi_Host *host);
bool tarvo_scan_finished(Scsi_Host *host, u64 elapsed_ticks);

int tarvo_slave_alloc(scsi_device *device);

// False when the device is not in the table.
bool copy_device_entry(const scsi_device *device, tarvo_scsi_dev *copy);

}  // namespace tarvo
