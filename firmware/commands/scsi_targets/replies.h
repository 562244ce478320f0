// The ways in which the target's handlers end a command. A handler_result from here is HANDLER_FINISHED.
#pragma once
#include "firmware/commands/bmic/bmic.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/logical_request.h"

namespace tarvo {

inline bool is_for_controller(const logical_request *lreq)
{
    return lreq->request_type.has(RT_CONTROLLER_SCSI);
}

// Makes the host see CHECK CONDITION with this sense, and leaves the request's own status alone.
handler_result scsi_check_condition(logical_request *lreq, u8 key, u8 asc, u8 ascq = ASCQ_NONE);

// The same with a status for the request.
handler_result scsi_fail(logical_request *lreq, request_status status, u8 key, u8 asc, u8 ascq = ASCQ_NONE);

// Refuses the command as an illegal request.
handler_result scsi_refuse(logical_request *lreq, u8 asc);

// Sends as much of the reply as the allocation length allows, and reports what the reply leaves of it as an underrun.
handler_result scsi_return_data(logical_request *lreq, const void *reply, u32 length, u32 allocation_length);

// The layout of the request's volume. Null, with the command refused, when there is no such volume.
logical_data *sanity_check_logical_unit(logical_request *lreq);

// The same for the commands that the controller's own LUN doesn't have.
logical_data *volume_or_refuse(logical_request *lreq);

}  // namespace tarvo
