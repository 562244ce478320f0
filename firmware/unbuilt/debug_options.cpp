// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/debug_options.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_debug_set_diags_options(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_debug_sense_diags_options(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_get_non_expander_bp_inventory(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
