// Stands in for the deferred update of drive firmware: no package is looked for.
#include "firmware/bkgnd/drive_firmware/drive_firmware.h"

#include "firmware/commands/bmic/maintenance/drive_firmware_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

void ddff_scan_drives() {}

handler_result bmic_sense_deferred_update_status(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

void ddff_update_time() {}

}  // namespace tarvo
