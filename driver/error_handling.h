// What the mid-layer's error handler calls for a command that is overdue. The routines may sleep for minutes.
#pragma once
#include "platform/scsi.h"

namespace tarvo {

// Waits for the command, and resets its device if it doesn't come. A command that comes by itself was not aborted,
// so that is SCSI_EH_FAILED too.
int tarvo_eh_abort_handler(scsi_cmnd *cmd);

// The abort has already reset the device.
int tarvo_eh_device_reset_handler(scsi_cmnd *cmd);

// Resets the command's device, and waits until the controller answers again.
int tarvo_eh_bus_reset_handler(scsi_cmnd *cmd);

}  // namespace tarvo
