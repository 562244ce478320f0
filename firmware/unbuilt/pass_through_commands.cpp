// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/pass_through_commands.h"

#include "firmware/commands/parse/pass_through.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

handler_result bmic_cli_pass_through(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

// Only the function that the drive layer serves by itself.
handler_result bmic_csmi_pass_thru(logical_request *lreq)
{
    return lreq->block == CSMI_CODE_SMP_PASS_THROUGH ? bmic_CissScsiMapper(lreq) : scsi_invalid_command(lreq);
}

handler_result bmic_pal_pass_thru(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_get_request_sense_data(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
