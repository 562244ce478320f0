// Execution of logical requests, and the dispatch round that runs those that wait for another turn.
#include "firmware/commands/parse/dispatch.h"

#include <optional>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/commands/bmic/bmic.h"
#include "firmware/commands/parse/put_aside.h"
#include "firmware/commands/parse/read_write.h"
#include "firmware/commands/parse/stand_in.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {

shared<logical_request *> quiesce_waiting_logical;
shared<u32> total_logical_retries;

namespace {

bool is_flush_behind_write(const logical_request *lreq)
{
    return lreq->command == BMIC_FLUSH_CACHE && lreq->request_type.has(RT_COUNTED_WRITE);
}

handler_result run_handler(logical_request *lreq)
{
    if (!is_scsi_command(lreq->request_type))
        return execute_bmic_request(lreq);
    if (is_flush_behind_write(lreq))
        return synchronize_members(lreq);
    return bmic_command_is_read_or_write(lreq->command) ? logical_read_write(lreq) : execute_scsi_request(lreq);
}

logical_request *take_retry()
{
    interrupts_off lock;
    return IoPathVars.retries.pop_front();
}

// A request of the firmware's own is not among the host's, and makes no room for one of them.
u32 own_share(const logical_request *lreq)
{
    return lreq && lreq->request_type.has(RT_HOST) ? 1 : 0;
}

bool work_waits()
{
    return !IoPathVars.retries.empty() || !IoPathVars.to_dispatch.empty() || cache.retries_ready;
}

}  // namespace

void execute_logical_request(logical_request *lreq)
{
    assert_task_context();
    std::optional<handler_scope> reads_and_writes_go_on;
    if (!bmic_command_is_read_or_write(lreq->command)) {
        // A VERIFY that was parked for the cache, or the flush behind a forced write.
        if (current_task_id() == TASK_DISPATCH)
            return have_idle_task_execute(lreq);
        reads_and_writes_go_on.emplace();
    }
    start_request_log_timer(lreq);
    if (run_handler(lreq) == HANDLER_FINISHED)
        logical_request_complete(lreq);
}

void start_request_log_timer(logical_request *lreq)
{
    lreq->lreq_log_enabled = IoPathVars.logical_logging;
    if (lreq->lreq_log_enabled)
        lreq->start_time = HAL_API_Timer_ReadLPTimer();
}

void dispatch_retries()
{
    assert_task_context();
    interrupts_on unlocked;
    while (logical_request *lreq = take_retry()) {
        lreq->request_type &= ~(RT_OLD_LAYOUT | RT_CACHE_RETRY);
        lreq->request_type |= RT_REPEATED;
        execute_logical_request(lreq);
    }
}

void dispatch_ready_logicals()
{
    assert_task_context();
    if (!IoPathVars.dispatch_needed)
        return;

    // The host's requests go through the cache, which serves one task at a time.
    if (!serves_host_requests())
        return request_dispatch_round();
    interrupts_on unlocked;

    if (!IoPathVars.retries.empty())
        dispatch_retries();
    if (cache.retries_ready)
        dispatch_cache_retries();
    if (!IoPathVars.to_dispatch.empty())
        dispatch_queued_logicals();

    // Cleared before the look, because whoever queues work sets the flag after queuing it.
    IoPathVars.dispatch_needed = 0;
    go_on_with_freed_memory();
    if (work_waits())
        request_dispatch_round();
}

u32 claim_intake_event()
{
    return IoPathVars.intake_event == INTAKE_AWAKE ? INTAKE_AWAKE : IoPathVars.intake_event.exchange(INTAKE_AWAKE);
}

void wake_intake(u32 event)
{
    if (event != INTAKE_AWAKE)
        OS_event_flags_set(event);
}

void request_dispatch_round()
{
    IoPathVars.dispatch_needed = 1;
    wake_intake();
}

void Retry_SubmitRequest(logical_request *lreq)
{
    lreq->retry_count--;

    interrupts_off lock;
    lreq->status = STATUS_RECOVERED;
    if (completes_as_flush(lreq->request_type))
        return queue_flush_retry(lreq);

    // The next attempt counts itself among the reads or writes in flight again.
    if (lreq->callback == write_thru_complete_cb || lreq->callback == host_read_complete_cb) {
        lreq->callback(lreq, lreq->private_data, STATUS_RECOVERED);
        lreq->callback = nullptr;
        lreq->second_callback = nullptr;
    }
    total_logical_retries++;
    IoPathVars.retries.push_back(lreq);
    request_dispatch_round();
}

void wait_for_earlier_host_requests(logical_request *lreq)
{
    quiesce_waiting_logical = lreq;
    const auto earlier_have_ended = [allowed = own_share(lreq)] {
        return earlier_io_count() <= allowed || threads_should_stop;
    };

    // Requests that an earlier wait has marked came before this one too. They end when their drives answer or time out.
    wait_without_limit([] { return later_io_count == 0 || threads_should_stop; }, let_background_task_go_on);
    host_requests_come_later = true;
    wait_without_limit(earlier_have_ended, let_background_task_go_on);
    host_requests_come_later = false;
    quiesce_waiting_logical = nullptr;
}

bool other_host_requests_have_ended(const logical_request *lreq)
{
    return logical_io_count() <= own_share(lreq) || threads_should_stop;
}

bool quiesce_other_host_requests(logical_request *lreq, bool flush)
{
    assert_task_context();
    interrupts_on unlocked;
    const host_io_held hold;
    quiesce_waiting_logical = lreq;

    const auto help_along = [=] {
        let_background_task_go_on();
        if (flush)
            (void)cease_cache_activity(true);  // only the last attempt, below, counts
    };

    // The other requests end when their drives answer or time out.
    wait_without_limit([=] { return other_host_requests_have_ended(lreq); }, help_along);
    const bool clean = !flush || cease_cache_activity(true);

    turn_batteries_off_if_cache_empty();
    quiesce_waiting_logical = nullptr;
    return clean;
}

}  // namespace tarvo
