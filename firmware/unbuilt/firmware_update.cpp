// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/firmware_update.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_read_deferred_update(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_write_deferred_update(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_set_deferred_update_status(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_component_flash(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_firmware_debug(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
