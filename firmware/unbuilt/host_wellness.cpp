// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/management_processor/host_wellness.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

bios_drive bios_drive_map[9];
bool bios_drive_map_valid;

handler_result bmic_write_host_wellness(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
