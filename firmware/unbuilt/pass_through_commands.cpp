// Stand-in: these commands are refused as unknown.
#include "firmware/bmic/pass_through_commands.h"

#include "firmware/scsi_targets/controller/scsi_target.h"

namespace tarvo {

int bmic_cli_pass_through(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_csmi_pass_thru(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_pal_pass_thru(logical_request *request)
{
    return scsi_invalid_command(request);
}

int bmic_get_request_sense_data(logical_request *request)
{
    return scsi_invalid_command(request);
}

}  // namespace tarvo
