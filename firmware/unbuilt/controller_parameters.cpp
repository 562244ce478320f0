// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/controller_parameters.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_set_controller_parameters(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_controller_parameters(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_set_cache_configuration(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_cache_status(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
