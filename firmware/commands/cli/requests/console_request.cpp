// The background task sleeps until the console's request has ended. So the request is turned away while a host command
// waits for that task, be it for the end of a self-test or for an expansion to move its chunk on, and also if the chunk
// could hold up the request itself.
#include "firmware/commands/cli/requests/console_request.h"

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/hooks.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

shared<logical_request *> background_logical_queued_for_parse;

logical_request *take_queued_request()
{
    return background_logical_queued_for_parse ? background_logical_queued_for_parse.exchange(nullptr) : nullptr;
}

// ---- Whether it may run

// A host request is open that can't end while the background task sleeps.
bool host_waits_for_background_task()
{
    return host_waiting_on_expanding_stripe() || diag_batch_is_open();
}

// An open request that starts over may find that the chunk has reached it.
bool host_may_yet_meet_chunk()
{
    return IoPathVars.expand_running && logical_io_count() != 0;
}

bool is_transfer(const logical_request *lreq)
{
    return bmic_command_is_read_or_write(lreq->command) && lreq->block_count != 0;
}

// A VERIFY has its blocks in the CDB alone.
bool meets_chunk(const logical_request *lreq)
{
    u64 block = lreq->block;
    u32 count = lreq->block_count;
    return (is_transfer(lreq) || scsi_cdb_to_lba(lreq->cdb, &block, &count)) &&
           would_wait_for_chunk(lreq->unit, block, count);
}

void turn_away(logical_request *lreq)
{
    UART_Print(0, "   The background task, which runs the console, has other work to do first: try again\n");
    lreq->status = STATUS_FAILED;
    logical_request_complete(lreq);
}

// ---- Running it

// Nothing has gone past a cache that is still on, so its lines need not be dropped.
void keep_cache_on_beside_stuck_lines()
{
    interrupts_off lock;
    if (cache.enabled)
        cache.invalidate_pending = false;
}

// The console's reads and writes go straight to the drives. So the cache must hold nothing of the volume, and must get
// nothing from the host until they have ended.
void run_transfer(logical_request *lreq)
{
    const handler_scope others_go_on;
    const host_io_held hold(lreq->unit < MAX_UNITS ? unit_bit(lreq->unit) : 0);
    cache.invalidate_pending = true;
    serve_cache_invalidation();
    if (cache.invalidate_pending) {
        keep_cache_on_beside_stuck_lines();
        lreq->status = STATUS_FAILED;
        return logical_request_complete(lreq);
    }

    execute_logical_request(lreq);
    // Ends with the request: the console then stops waiting, or has its next one ready.
    wait_without_limit(
        [] { return !background_waiting_for_cli_bmic || background_logical_queued_for_parse || threads_should_stop; },
        dispatch_ready_logicals);
}

}  // namespace

bool run_in_parse_task(logical_request *lreq)
{
    lreq->wake_id = static_cast<u16>(current_task_id());
    background_waiting_for_cli_bmic = 1;
    background_logical_queued_for_parse = lreq;
    OS_event_flags_set(EVENT_PARSE);
    suspend_until_complete();
    background_waiting_for_cli_bmic = 0;
    return !threads_should_stop;
}

void run_console_request()
{
    logical_request *lreq = take_queued_request();
    if (!lreq)
        return;
    if (host_waits_for_background_task() || host_may_yet_meet_chunk() || meets_chunk(lreq))
        return turn_away(lreq);
    if (is_transfer(lreq))
        return run_transfer(lreq);

    // Many commands wait for all of the host's requests, so none of those may come to wait for the chunk.
    const handler_scope handler;
    const host_io_held no_new_request_meets_chunk(IoPathVars.expand_running ? ALL_UNITS : 0);
    execute_logical_request(lreq);
}

void let_background_task_go_on()
{
    if (host_waits_for_background_task())
        if (logical_request *lreq = take_queued_request())
            turn_away(lreq);
}

}  // namespace tarvo
