// The proc file, which sums up the controller and takes lines for the debug console, and the SCSI host's proc text.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// The controller works without its file, so a failure is only logged.
void tarvo_proc_init(ctlr_info *h);
void tarvo_cleanup_procfs();

int tarvo_proc_info(Scsi_Host *host, char *buffer, char **start, long offset, int length, bool writing);

}  // namespace tarvo
