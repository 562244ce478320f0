// Stand-in: these commands are refused as unknown.
#include "firmware/commands/bmic/identify/box_information.h"

#include "firmware/commands/scsi_targets/scsi_target.h"

namespace tarvo {

handler_result bmic_sense_bus_parameters(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_subsystem_info(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
