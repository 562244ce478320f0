// The life of the disk adapter: the one function that starts the firmware and carries the SCSI host.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// Starts the firmware and registers the host, its character device and its proc file. A function that has become
// disk_h_ptr by this needs both routines below, also after a failure.
bool start_disk_adapter(ctlr_info *h);

// Has the firmware flush everything and stop, ends the commands that it still held, and frees what it had. Only the
// first call does anything.
void tarvo_shutdown_raidstack_and_cleanup(ctlr_info *h);

// Takes the SCSI host and the proc file away.
void unregister_scsi_driver(ctlr_info *h);

// The stop has found tasks that would not leave, and has freed nothing under them.
bool firmware_left_running();

// False when no command can come back any more: after a lock-up, or when the tasks have left or been left.
bool firmware_can_answer();

}  // namespace tarvo
