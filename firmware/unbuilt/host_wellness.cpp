// Stand-in: these commands are refused as unknown.
#include "firmware/bmic/host_wellness.h"

#include "firmware/scsi_targets/controller/scsi_target.h"

namespace tarvo {

bios_drive bios_drive_map[9];
bool bios_drive_map_valid;

int bmic_write_host_wellness(logical_request *request)
{
    return scsi_invalid_command(request);
}

}  // namespace tarvo
