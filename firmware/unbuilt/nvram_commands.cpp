// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/nvram_commands.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_SenseNVRAM(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_SetNVRAM(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_i2c_nvram_passthru(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_clear_controller_config(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
