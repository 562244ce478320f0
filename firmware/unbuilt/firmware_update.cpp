// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/firmware_update.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

int bmic_read_deferred_update(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_write_deferred_update(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_set_deferred_update_status(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_component_flash(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_firmware_debug(logical_request *request)
{
    return scsi_invalid_command(request);
}

}  // namespace tarvo
