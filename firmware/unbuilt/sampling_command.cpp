// Stand-in: these commands are refused as unknown.
#include "firmware/bmic/sampling_command.h"

#include "firmware/scsi_targets/controller/scsi_target.h"

namespace tarvo {

int bmic_initiate_period_sampling(logical_request *request)
{
    return scsi_invalid_command(request);
}

}  // namespace tarvo
