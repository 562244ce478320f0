// The way of a finished request back to its originator: inline when it is simple, else through the Complete task.
//
// Each physical request is counted out of its logical request's `physical_count` once, and the context that counts out
// the last one completes the logical request. Any other must not touch it afterwards, since it may be freed at any
// moment: so a request's status, its XOR work and its sequence are dealt with before it is counted. A write is not
// counted while a member still lacks it, nor before a save that it depends on has been made. Completion may run in an
// interrupt, which does only the good outcome of a plain request. All else goes to the Complete task, and that must not
// wait for a drive, because the request that it waited for could need the task to complete.
#include "firmware/drives/core/complete_task.h"

#include <utility>

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/queue_drive_request.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/sequence.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/host_command.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_log.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

namespace {

// The bits of a failed request's status that mean something to the host.
constexpr request_status STATUS_BITS_FOR_HOST{ERROR_DATA_REMARK | ERROR_DATA_MEDIUM_ERROR | ERROR_DATA_BAD_REQUEST |
                                              ERROR_DATA_INVALID_REQUEST};

struct errand {
    physical_routine routine;
    preq_struct *preq;
};

// A ring, under the global lock. It holds enough to keep the task busy while the giver does one errand itself.
constexpr u32 MAX_ERRANDS = 4;
errand errands[MAX_ERRANDS];
u32 errands_given;
u32 errands_taken;

void signal_complete_task()
{
    assert_interrupts_off();
    if (!std::exchange(IoPathVars.complete_signalled, true))
        OS_event_flags_set(EVENT_CMPLT);
}

// Tells whether the caller goes on with the request.
bool run_callback(logical_request *lreq)
{
    const logical_callback callback = lreq->callback;
    if (!callback)
        return true;

    const callback_result result = callback(lreq, lreq->private_data, lreq->status);
    if (result == CALLBACK_FREE) {
        free_logical_request(lreq);
    } else if (result != CALLBACK_KEEP && result != CALLBACK_CONTINUE) {
        UART_Print(0, "Callback function %p returned invalid value 0x%X\n", reinterpret_cast<void *>(callback), result);
        LOCKUP(LU_ASSERTION_ERROR, 0, nullptr);
    }
    return result == CALLBACK_CONTINUE;
}

void run_second_callback(logical_request *lreq)
{
    if (const auto callback = std::exchange(lreq->second_callback, nullptr))
        callback(lreq, lreq->user_data);
}

// ---- Physical requests

bool wants_recovery(const preq_struct *preq)
{
    const lreq_type type = logical_type_of(preq);
    if (!status_failed(preq->driver_status) || (type & RT_RAW_ERRORS) || preq->operation_type != DISK_OPERATION)
        return false;

    switch (preq->originator_code) {
    case ORIG_PASS_THROUGH:
    case ORIG_TRANSFER:
    case ORIG_RAPID_PARITY_INIT:
        return false;
    case ORIG_INTERNAL_COMMAND:
        // Commands of the Error and PAL_EVENT tasks (`wake_id` up to TASK_ERROR) and those of a scan go back to their
        // senders as they are. Recovery may be waiting for that very sender, and then neither would go on.
        return preq->logical && preq->logical->wake_id > TASK_ERROR && !is_command_of_scan(preq) &&
               !forbids_recovery(type);
    default:
        return true;
    }
}

// A read that has delivered its data, of which the drive says only that it took some effort.
bool has_data_with_remark(const preq_struct *preq)
{
    return preq->originator_code == ORIG_INTERNAL_COMMAND && is_read_command(preq) &&
           !(logical_type_of(preq) & RT_STRICT_READ) && get_sense_info(preq).key == SENSE_RECOVERED_ERROR &&
           !sense_is_deferred(preq);
}

// A write that went to the drive which is to replace a member must reach the member too, as long as that one works.
bool member_needs_write_too(const preq_struct *preq)
{
    return preq->actual_drive != preq->drive && preq->originator_code == ORIG_HOST_IO &&
           preq->operation_type == DISK_OPERATION && is_write_command(preq) && status_succeeded(preq->driver_status) &&
           preq->logical->volume->drive_state[preq->drive] != MEMBER_FAILED;
}

bool can_complete_inline(const preq_struct *preq)
{
    const logical_request *lreq = preq->logical;
    return preq->driver_status == STATUS_GOOD && preq->originator_code != ORIG_INTERNAL_COMMAND && lreq &&
           preq->physical_transfer.sg_count <= INLINE_SG_ELEMENTS && lreq->sg_count <= INLINE_SG_ELEMENTS &&
           !needs_complete_task(lreq->request_type);
}

// Tells whether that was the last one. If not, another context may complete and free the request at any moment, so
// everything else comes first.
bool count_physical_out(logical_request *lreq)
{
    const u32 left = --lreq->physical_count;
    if (left == ~u32{0})
        LOCKUP(LU_REQ_EXCESS_COMPLETIONS, 0, nullptr);
    return left == 0;
}

void Complete_Inline(preq_struct *preq)
{
    logical_request *lreq = preq->logical;
    free_physical_request(preq);
    if (IoPathVars.units_short_of_memory != 0)
        request_dispatch_round();
    if (count_physical_out(lreq))
        logical_request_complete(lreq);
}

// The physical request of an internal command stays with its sender, who reads the outcome from it.
void complete_internal_command(preq_struct *preq)
{
    logical_request *lreq = preq->logical;
    if (lreq->request_type & RT_RESET_RECOVERY) {
        count_physical_out(lreq);
        reset_recovery_request_complete(preq);
        return;
    }
    if (!count_physical_out(lreq) || !run_callback(lreq))
        return;

    if (lreq->request_type & RT_FREE_AT_COMPLETION) {
        free_physical_request(preq);
        free_logical_request(lreq);
    } else {
        wake_suspended_task(lreq->wake_id);
    }
}

void complete_in_task(preq_struct *preq)
{
    if (!preq->logical) {
        free_physical_request(preq);
        return;
    }
    if (preq->driver_status != STATUS_GOOD)
        complete_task_process_error(preq);

    if (preq->originator_code == ORIG_INTERNAL_COMMAND) {
        complete_internal_command(preq);
    } else if (preq->originator_code == ORIG_RAPID_PARITY_INIT) {
        count_physical_out(preq->logical);
        RPI_complete_request();
    } else {
        Complete_Inline(preq);
    }
}

// `signal_complete_task` wakes the task only when `complete_signalled` is clear. So that is cleared in the same hold of
// the global lock in which all queues were seen empty, or work queued in between would wake nobody.
void process_completions()
{
    interrupts_off lock;
    for (;;) {
        const u64 hold = global_lock_releases;
        if (errands_taken != errands_given) {
            const errand next = errands[errands_taken++ % MAX_ERRANDS];
            interrupts_on unlocked;
            next.routine(next.preq);
        } else if (preq_struct *preq = IoPathVars.to_complete.pop_front()) {
            interrupts_on unlocked;
            complete_in_task(preq);
        } else if (deferred_block *block = IoPathVars.deferred_free_lpram.pop_front()) {
            __mem_free(MEM_LPRAM, block);
        } else {
            DEBUG_ASSERT(global_lock_releases == hold);
            IoPathVars.complete_signalled = false;
            return;
        }
    }
}

// ---- Logical requests

void hand_to_waiting_task(logical_request *lreq)
{
    if (lreq->request_type & RT_CALLBACK_BEFORE_WAKE) {
        run_second_callback(lreq);
    } else if ((lreq->status & STATUS_RETRY) && lreq->retry_count != 0 && lreq->wake_id != TASK_PARSE &&
               lreq->wake_id != TASK_DISPATCH) {
        // Those two tasks run the retries, so a request that one of them is waiting for can't be retried that way. The
        // task is woken instead, and repeats the request itself.
        Retry_SubmitRequest(lreq);
        return;
    }
    wake_suspended_task(lreq->wake_id);
}

// Tells whether the request has been dealt with.
bool complete_special_request(logical_request *lreq)
{
    if (lreq->request_type & RT_OLD_LAYOUT)
        expand_dequeue_req_for_old_cfg(lreq);

    if (completion_wakes_task(lreq->request_type)) {
        hand_to_waiting_task(lreq);
        return true;
    }

    if (lreq->request_type & RT_READ_FILL) {
        read_fill_complete(lreq);
        if (lreq->linked_request) {
            free_logical_request(lreq);
            return true;
        }
    }
    return false;
}

bool take_retry(logical_request *lreq)
{
    const bool is_flush = completes_as_flush(lreq->request_type);
    if (!((lreq->status & STATUS_RETRY) || is_flush) || lreq->retry_count == 0)
        return false;
    return !(lreq->status & STATUS_ONE_RETRY) || lreq->extra_retry_count++ == 0;
}

void report_failure(logical_request *lreq)
{
    lreq->status &= STATUS_BITS_FOR_HOST;
    const request_status status = lreq->status;
    if (lreq->host.parent && lreq->host.transport == HOST_TRANSPORT_CISS)
        lreq->host.parent->error_data_flags |= status.bits;

    if ((status & STATUS_FAILED) && (lreq->request_type & RT_HOST) && lreq->fatal_phys_drive != NO_FATAL_DRIVE)
        _log_event(EVENT_FATAL_DRIVE_ERROR, lreq->unit, lreq->fatal_phys_drive, static_cast<u32>(lreq->block >> 32),
                   static_cast<u32>(lreq->block), (u32{lreq->command} << 24) + lreq->block_count);
}

void record_latency(const logical_request *lreq)
{
    if (lreq->host.latency_sample && IoPathVars.pms_running)
        pms_calculate_logical_latency(lreq);
}

// The adapters can't ask for a write to go past a drive's cache. So the Parse task gets the request back as a command
// to flush them.
void have_drives_flushed(logical_request *lreq)
{
    lreq->request_type &= ~RT_FORCED_TO_MEDIA;
    lreq->callback = nullptr;
    lreq->command = BMIC_FLUSH_CACHE;
    queue_logical_for_dispatch(lreq);
    request_dispatch_round();
}

// Returns the next request of its chain, if it heads one.
logical_request *complete_one(logical_request *lreq)
{
    if (IoPathVars.logical_logging)
        log_lreq(lreq);
    if (has_special_completion(lreq->request_type) && complete_special_request(lreq))
        return nullptr;

    if (status_failed(lreq->status)) {
        if (take_retry(lreq)) {
            Retry_SubmitRequest(lreq);
            return nullptr;
        }
        report_failure(lreq);
    }
    record_latency(lreq);

    run_second_callback(lreq);
    if (!run_callback(lreq))
        return nullptr;
    // Caches that were off when the write set out may have been on when it got there.
    if (lreq->request_type.has(RT_FORCED_TO_MEDIA) && !status_failed(lreq->status) &&
        unit_has_drive_caches_on(lreq->unit)) {
        have_drives_flushed(lreq);
        return nullptr;
    }
    if (lreq->host.parent)
        host_transport_notify_completion(&lreq->host);

    logical_request *next = completes_as_chain(lreq->request_type) ? std::exchange(lreq->next, nullptr) : nullptr;
    free_logical_request(lreq);
    return next;
}

// A request with CACHE_DMA_NO_WAIT has two endings, in either order: the host is answered, and the cache finishes with
// it. The first leaves `this_side` in the flags, and the second finds `other_side` there and frees it.
void leave_cached_request(logical_request *lreq, u16 this_side, u16 other_side)
{
    {
        interrupts_off lock;
        shared<u16> &flags = lreq->wcxc_transfer_status.flags;
        if ((flags & (CACHE_DMA_NO_WAIT | other_side)) == CACHE_DMA_NO_WAIT) {
            flags |= this_side;
            return;
        }
    }
    free_logical_request(lreq);
}

logical_request *take_queued_logical()
{
    interrupts_off lock;
    return IoPathVars.to_dispatch.pop_front();
}

}  // namespace

void physical_request_complete(preq_struct *preq)
{
    if (preq->originator_code == ORIG_INTERNAL_COMMAND)
        update_start_unit_time(preq);

    if (wants_recovery(preq)) {
        queue_recovery(preq);
        return;
    }
    if (status_failed(preq->driver_status) && has_data_with_remark(preq))
        preq->driver_status = STATUS_RECOVERED;
    to_completion_task(preq);
}

void to_completion_task(preq_struct *preq)
{
    if (member_needs_write_too(preq)) {
        preq->actual_drive = preq->drive;
        preq->retry_count = DRIVE_REQUEST_RETRIES;
        queue_elevator_request(preq, false);
        return;
    }
    if (hold_write_until_saved(preq))
        return;

    if (preq->xor_multiply_count != 0 && send_dma_xor_sequence(preq))
        return;
    if (preq->xor_read && send_dma_rxor_sequence(preq))
        return;
    if (xrram_desc *buffer = std::exchange(preq->physical_transfer.buffer_index, nullptr))
        XRRAM_Free(buffer);

    if (!preq->sequence || check_for_sequence(preq))
        queue_completion(preq);
}

void queue_completion(preq_struct *preq)
{
    if (can_complete_inline(preq)) {
        Complete_Inline(preq);
        return;
    }

    interrupts_off lock;
    IoPathVars.to_complete.push_back(preq);
    signal_complete_task();
}

void logical_request_complete(logical_request *lreq)
{
    while (lreq)
        lreq = complete_one(lreq);
}

void cache_logical_complete_isr(logical_request *lreq)
{
    cache_dma_complete(lreq);
    if (IoPathVars.logical_logging)
        log_lreq(lreq);
    record_latency(lreq);
    host_transport_notify_completion(&lreq->host);
    leave_cached_request(lreq, CACHE_DMA_HOST_ANSWERED, CACHE_DMA_FINISHED);
}

void cache_logical_complete(logical_request *lreq)
{
    leave_cached_request(lreq, CACHE_DMA_FINISHED, CACHE_DMA_HOST_ANSWERED);
}

void count_in_flight(logical_request *lreq)
{
    if (!lreq->request_type.has(RT_HOST) || lreq->callback)
        return;

    const bool write = lreq->command != BMIC_READ;
    lreq->request_type.reset(lreq->request_type | (write ? RT_COUNTED_WRITE : RT_COUNTED_READ));
    ++(write ? IoPathVars.active_write_thru_count : IoPathVars.active_host_read_count);
    ++IoPathVars.unit_io_count[lreq->unit];
    lreq->callback = write ? write_thru_complete_cb : host_read_complete_cb;
}

callback_result write_thru_complete_cb(logical_request *lreq, void *, request_status)
{
    if (cache.enabled)
        cache_write_through_complete(lreq);
    --IoPathVars.active_write_thru_count;
    --IoPathVars.unit_io_count[lreq->unit];
    return CALLBACK_CONTINUE;
}

callback_result host_read_complete_cb(logical_request *lreq, void *, request_status)
{
    if (--IoPathVars.active_host_read_count == 0)
        IoPathVars.last_host_read_time = HAL_API_Timer_ReadLPTimer();
    --IoPathVars.unit_io_count[lreq->unit];
    return CALLBACK_CONTINUE;
}

void queue_free_lpram(void *block)
{
    interrupts_off lock;
    IoPathVars.deferred_free_lpram.push_front(static_cast<deferred_block *>(block));
    signal_complete_task();
}

bool give_errand_to_complete_task(physical_routine routine, preq_struct *preq)
{
    // Errands go first, and none is accepted while the task's own work waits: so neither can starve the other.
    interrupts_off lock;
    if (errands_given - errands_taken == MAX_ERRANDS || !IoPathVars.to_complete.empty() ||
        !IoPathVars.deferred_free_lpram.empty())
        return false;
    errands[errands_given++ % MAX_ERRANDS] = {routine, preq};
    signal_complete_task();
    return true;
}

void queue_logical_for_dispatch(logical_request *lreq)
{
    if (!lreq)
        return;

    interrupts_off lock;
    IoPathVars.to_dispatch.push_back(lreq);
    IoPathVars.dispatch_needed = 1;
}

void dispatch_queued_logicals()
{
    assert_task_context();
    interrupts_on unlocked;
    while (logical_request *lreq = take_queued_logical())
        execute_logical_request(lreq);
}

void Complete_Task()
{
    for (;;) {
        OS_event_flags_get(EVENT_CMPLT);
        if (thread_exit())
            return;
        process_completions();
    }
}

}  // namespace tarvo
