// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/management_processor/sampling_command.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_initiate_period_sampling(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
