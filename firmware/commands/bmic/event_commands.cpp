// The host waits for events, reads the kept ones, and calls its wait off.
#include "firmware/commands/bmic/event_commands.h"

#include "firmware/drives/core/sg.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

handler_result bmic_notify_on_event(logical_request *lreq)
{
    const u32 options = static_cast<u32>(lreq->block);
    if (options & (NOTIFY_READ_LOG | NOTIFY_READ_LOG_FROM_OLDEST)) {
        const event_notify_record record = read_kept_event(options & NOTIFY_READ_LOG_FROM_OLDEST);
        MEM_SGHostCopy(lreq, &record, sizeof record, 0, SGCOPY_TO_HOST | SGCOPY_DIRECT);
        return HANDLER_FINISHED;
    }

    interrupts_off lock;
    if (event_notify_request) {
        lreq->status = STATUS_FAILED;
        return HANDLER_FINISHED;
    }

    event_hold_request(lreq, options);
    return HANDLER_IN_FLIGHT;
}

handler_result bmic_async_event_notify(logical_request *lreq)
{
    interrupts_off lock;
    if (lreq->cdb[0] == SCSI_BMIC_DATA_IN) {
        const event_timeout_reply reply{async_event_timeout != 0, async_event_timeout / TICKS_PER_SECOND};
        MEM_SGHostCopy(lreq, &reply, sizeof reply, 0, SGCOPY_TO_HOST | SGCOPY_DIRECT);
    } else if (!event_notify_request) {
        lreq->status = STATUS_FAILED;
    } else {
        event_release_request();
    }
    return HANDLER_FINISHED;
}

}  // namespace tarvo
