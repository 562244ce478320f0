// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/nvram_commands.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

int bmic_SenseNVRAM(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_SetNVRAM(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_i2c_nvram_passthru(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_clear_controller_config(logical_request *request)
{
    return scsi_invalid_command(request);
}

}  // namespace tarvo
