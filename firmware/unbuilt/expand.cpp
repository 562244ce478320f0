// Stands in for capacity expansion. Nothing here queues one; a unit that arrives from the drives in the queue stays
// there, and is served from its old layout, until it is deleted.
#include "firmware/bkgnd/expand/expand.h"

#include "firmware/commands/bmic/maintenance/expand_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {

shared<u8> expand_disable_code = EXPAND_NOTHING_QUEUED;
shared<u8> host_waiting_on_expanding_stripe;

void init_expand() {}
void expand() {}
void expand_dequeue_req_for_old_cfg(logical_request *) {}

// A unit that was half moved lies in neither layout.
void restart_expand()
{
    interrupts_off lock;
    if (expand_pending(ANY_UNIT) && global_ris->array_config.expand_stuff.in_progress) {
        ris_expand_queue &queue = global_ris->array_config.expand_stuff;
        queue.failed_expand_volume_map.add(queue.queue[0]);
        change_volume_state(queue.queue[0], VOL_FAILED);
        expand_abort(queue.queue[0], EXPAND_PROGRESS_LOST);
    }
    expand_update_status();
}

void expand_update_status()
{
    const bool queued = expand_pending(ANY_UNIT);
    IoPathVars.expand_needed = queued;
    expand_disable_code = queued ? EXPAND_NO_BUFFER : EXPAND_NOTHING_QUEUED;
}

void expand_abort(unsigned unit, u8 reason)
{
    interrupts_off lock;
    ris_expand_queue &queue = global_ris->array_config.expand_stuff;
    unit_entry(unit)->expand.abort_reason = reason;
    if (queue.queue[0] == unit)
        queue.in_progress = 0;

    unsigned kept = 0;
    for (unsigned i = 0; i < queue.count; i++)
        if (queue.queue[i] != unit)
            queue.queue[kept++] = queue.queue[i].get();
    queue.count = static_cast<u8>(kept);
    expand_update_status();
}

logical_data *logical_request_to_logical_data(logical_request *lreq)
{
    return expand_pending(lreq->unit) ? unit_old_cfg(lreq->unit) : unit_cfg(lreq->unit);
}

handler_result bmic_expand_sense_capability(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

bool drive_is_in_expanding_unit(unsigned)
{
    return false;
}

bool expand_read_progress_from_cache()
{
    return false;
}

}  // namespace tarvo
