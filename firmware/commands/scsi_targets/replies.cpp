// The ways in which the target's handlers end a command.
#include "firmware/commands/scsi_targets/replies.h"

#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/core/sg.h"
#include "firmware/protocol/ciss.h"
#include "firmware/records/volumes/membership.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

void scsi_strncpy(void *field, const char *text, size_t width)
{
    if (!field || !text)
        return;
    const size_t length = strnlen(text, width);
    memcpy(field, text, length);
    memset(static_cast<char *>(field) + length, ' ', width - length);
}

handler_result scsi_check_condition(logical_request *lreq, u8 key, u8 asc, u8 ascq)
{
    host_set_check_condition(&lreq->host, key, asc, ascq);
    return HANDLER_FINISHED;
}

handler_result scsi_fail(logical_request *lreq, request_status status, u8 key, u8 asc, u8 ascq)
{
    lreq->status = status;
    return scsi_check_condition(lreq, key, asc, ascq);
}

handler_result scsi_refuse(logical_request *lreq, u8 asc)
{
    return scsi_fail(lreq, STATUS_INVALID, SENSE_ILLEGAL_REQUEST, asc);
}

handler_result scsi_return_data(logical_request *lreq, const void *reply, u32 length, u32 allocation_length)
{
    // A host takes the residual off the length of its buffer, which may be shorter than its CDB says.
    const u32 room = std::min(allocation_length, sg_total_bytes(lreq));
    MEM_SGHostCopy(lreq, reply, std::min(length, room), 0, SGCOPY_TO_HOST);
    if (room > length)
        host_set_cmd_status(&lreq->host, CMD_DATA_UNDERRUN, room - length);
    return HANDLER_FINISHED;
}

logical_data *sanity_check_logical_unit(logical_request *lreq)
{
    logical_data *volume = get_logical_data(lreq->unit);
    if (volume && volume->in_use())
        return volume;
    (void)scsi_refuse(lreq, ASC_LUN_NOT_SUPPORTED);  // the null tells the handler to finish
    return nullptr;
}

logical_data *volume_or_refuse(logical_request *lreq)
{
    if (!is_for_controller(lreq))
        return sanity_check_logical_unit(lreq);
    (void)scsi_invalid_command(lreq);  // the null tells the handler to finish
    return nullptr;
}

}  // namespace tarvo
