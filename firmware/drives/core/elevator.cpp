// The drives' queues.
//
// A request that has been given to a drive's elevator is at the drive, or in exactly one of the queues of `pdd` and
// counted in `pdd_queued`, or for a moment in the hands of a submitter, who puts it back if the drive refuses it. No
// task watches the queues: they move only when somebody calls `elevator_submit`, so each completion does, and so must
// whoever lifts a refusal. `elev_q` holds two ascending sweeps, the current one up to `sweep_end` and then the next.
// Each takes a limited number of arrivals, and the rest wait in `spill_q` in their order, so that no ordinary request
// is overtaken for ever. Requests to the same blocks may change places here: where their order matters, the stripe
// locks keep it.
#include "firmware/drives/core/elevator.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
OS_SpinLock Elevator_Lock;

namespace {

struct latency_setting {
    u32 cutoff_ticks;
    const char *description;
};

constexpr latency_setting latency_settings[ELEVATOR_LATENCY_SETTINGS] = {
    {200000, "2s cutoff - Throughput"},         {25000, "250ms cutoff - Throughput"},
    {10000, "100ms cutoff - Middle"},           {5000, "50ms cutoff - Middle"},
    {3000, "30ms cutoff - Latency preference"}, {1000, "10ms cutoff - Latency preference"},
};
constexpr u32 DEFAULT_LATENCY_SETTING = 1;

// A sweep closes after about this many arrivals, so that a stream ahead of the heads cannot keep the rest waiting.
constexpr u32 STEP_ELEVATOR_SIZE = 50;

// Above this priority a rebuild overtakes the host.
constexpr u8 REBUILD_PRIORITY_LOW = 63;

// Guarded by the global lock. A drive is in it at most once, so it cannot overflow.
struct waiting_drives {
    u32 ring[MAX_DRIVES];
    bool queued[MAX_DRIVES];
    u32 head;
    u32 count;
};
waiting_drives AQF[PAL_MAX_ROOTS];

bool is_solid_state(u32 drive)
{
    return drive_params[drive].rpm == RPM_SOLID_STATE;
}

// Inserts behind `previous` in block order, but not beyond `last`. Returns the request's new predecessor.
preq_struct *insert_sorted(elevator_fifo &queue, preq_struct *previous, const preq_struct *last, preq_struct *preq)
{
    while (previous != last && previous->elevator_down->block <= preq->block)
        previous = previous->elevator_down;
    queue.insert_after(previous, preq);
    return previous;
}

// Needs `Elevator_Lock`.
void do_elevator(preq_struct *preq)
{
    physical_drive_data &drive = pdd[preq->actual_drive];
    const u32 step = IoPathVars.step_elevator_size;

    if (drive.elev_q.empty()) {
        drive.sweep_inserts = 0;
        drive.next_sweep_inserts = 0;
    }

    if (drive.elev_q.empty() || is_solid_state(preq->actual_drive) || IoPathVars.elevator_sort_off ||
        (logical_type_of(preq) & RT_PRIORITY_CLASS)) {
        drive.elev_q.push_back(preq);
        drive.sweep_end = preq;
    } else if (preq->block >= drive.elev_q.front()->block && drive.sweep_inserts <= step) {
        drive.sweep_inserts++;
        if (insert_sorted(drive.elev_q, drive.elev_q.front(), drive.sweep_end, preq) == drive.sweep_end)
            drive.sweep_end = preq;
    } else if (drive.next_sweep_inserts <= step) {
        drive.next_sweep_inserts++;
        insert_sorted(drive.elev_q, drive.sweep_end, drive.elev_q.back(), preq);
    } else {
        drive.spill_q.push_back(preq);
    }
}

void start_next_sweep(physical_drive_data &drive)
{
    drive.sweep_inserts = drive.next_sweep_inserts;
    drive.next_sweep_inserts = 0;
    drive.sweep_end = drive.elev_q.back();
    while (!drive.spill_q.empty() && drive.next_sweep_inserts <= IoPathVars.step_elevator_size)
        do_elevator(drive.spill_q.pop_front());
}

preq_struct *take_from_sweep(physical_drive_data &drive)
{
    preq_struct *preq = drive.elev_q.pop_front();
    if (preq == drive.sweep_end)
        start_next_sweep(drive);

    // Flushes must not starve behind the host while the host waits for the lines that they would free.
    if (!drive.lowP_q.empty() && (cache.task_wait_status & CACHE_WAITING_FOR_LINES))
        do_elevator(drive.lowP_q.pop_front());
    return preq;
}

// While a drive is being scanned, reset or removed, `queue_drive_request` refuses ordinary requests but still takes
// these. Only the front of the queues is ever offered to it, so they must not stand behind a request that it refuses.
bool clears_the_way(const preq_struct *preq)
{
    return is_command_of_task(preq, TASK_PAL_EVENT) || preq->logical == bus_reset_recovery_logical ||
           is_command_of_scan(preq) ||
           (preq->originator_code == ORIG_INTERNAL_COMMAND && (pal_device(preq->actual_drive).DevState & DEV_REMOVED));
}

bool has_priority(const preq_struct *preq)
{
    const lreq_type type = logical_type_of(preq);
    if ((type & RT_REBUILD) && global_ris && global_ris->ctlr.rebuild_priority > REBUILD_PRIORITY_LOW)
        return true;
    return (type & RT_PRIORITY_CLASS) || is_command_of_task(preq, TASK_ERROR) || is_command_of_task(preq, TASK_BKGND);
}

void enqueue(preq_struct *preq, bool at_front)
{
    physical_drive_data &drive = pdd[preq->actual_drive];
    spin_guard guard(Elevator_Lock);

    if (clears_the_way(preq)) {
        drive.int_q.push_front(preq);
    } else if (has_priority(preq)) {
        if (at_front && (drive.int_q.empty() || !clears_the_way(drive.int_q.front())))
            drive.int_q.push_front(preq);
        else
            drive.int_q.push_back(preq);
    } else if (is_unhurried_flush(logical_type_of(preq))) {
        drive.lowP_q.insert_after(at_front ? nullptr : drive.lowP_q.back(), preq);
    } else if (at_front && !drive.requeued_slot) {
        preq->elevator_down = nullptr;
        drive.requeued_slot = preq;
    } else {
        do_elevator(preq);
    }
    ++drive.pdd_queued;
}

bool latency_cutoff_tripped(u32 drive)
{
    const u32 oldest = pdd[drive].oldest_stamp;
    return oldest != NOT_TIMED && !is_solid_state(drive) && HAL_API_Timer_ReadLPTimer() - oldest > latency_boundry;
}

bool drive_has_room(u32 drive)
{
    const u32 limit = drive_params[drive].qdepth_limit;
    return limit == 0 || (pdd[drive].pdd_outstanding < limit && !latency_cutoff_tripped(drive));
}

// Moves the low-priority requests that `matches` accepts into the sweeps, and returns their number.
template <typename Predicate>
u32 promote_flushes(Predicate matches)
{
    u32 moved = 0;
    spin_guard guard(Elevator_Lock);
    for (u32 drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        elevator_fifo &queue = pdd[drive].lowP_q;
        preq_struct *previous = nullptr;
        while (preq_struct *preq = queue.after(previous)) {
            if (!matches(preq->logical)) {
                previous = preq;
                continue;
            }
            preq->logical->request_type |= RT_PRIORITIZED;
            do_elevator(queue.remove_after(previous));
            moved++;
        }
    }
    return moved;
}

}  // namespace

shared<u32> latency_boundry = latency_settings[DEFAULT_LATENCY_SETTING].cutoff_ticks;
shared<u32> prioritized_lp_reqs_cache_retry;
shared<u32> prioritized_lp_reqs_lock_wait;

void elevator_init()
{
    IoPathVars.step_elevator_size = STEP_ELEVATOR_SIZE;
    OS_InitializeSpinLock(&Elevator_Lock, RANK_ELEVATOR);
    for (physical_drive_data &drive : pdd)
        drive.oldest_stamp = NOT_TIMED;
}

void update_elevator(u32 setting)
{
    if (setting >= count_of(latency_settings)) {
        UART_Print(0, "Invalid Elevator setting\n");
        return;
    }

    const latency_setting &chosen = latency_settings[setting];
    latency_boundry = chosen.cutoff_ticks;
    UART_Print(0, "Setting %u: %s\n", setting, chosen.description);
    UART_Print(0, "Step elevator size = %u\nLatency Cutoff = %u\n", IoPathVars.step_elevator_size.get(),
               chosen.cutoff_ticks);
}

void queue_elevator_request(preq_struct *preq, bool at_front)
{
    const u32 drive = preq->actual_drive;
    const bool its_turn =
        drive_params[drive].qdepth_limit == 0 || (pdd[drive].pdd_queued == 0 && drive_has_room(drive));
    if (its_turn && queue_drive_request(preq) == QDR_ACCEPTED)
        return;

    elevator_queue(preq, at_front);

    // The drive may have refused because it was held for a rebuild step, and that hold may have ended before the
    // request was queued. With nothing outstanding no completion will call `elevator_submit`, so try again here.
    while (elevator_submit(drive) == QDR_REFUSED_BUSY && pdd[drive].pdd_outstanding == 0 &&
           !is_disk_io_quiesced_for_rebuild(drive)) {
    }
}

void elevator_queue(preq_struct *preq, bool at_front)
{
    if (clears_the_way(preq) && queue_drive_request(preq) == QDR_ACCEPTED)
        return;
    enqueue(preq, at_front);
}

submit_result elevator_submit(u32 drive)
{
    for (u32 calls = ++pdd[drive].submit_calls;;) {
        if (pdd[drive].pdd_queued == 0)
            return ELEVATOR_EMPTY;
        if (!drive_has_room(drive))
            return ELEVATOR_DRIVE_BUSY;
        preq_struct *preq = elevator_dequeue(drive);
        if (!preq)
            return ELEVATOR_EMPTY;

        const submit_result result = queue_drive_request(preq);
        if (result == QDR_ACCEPTED)
            return result;
        enqueue(preq, true);

        // While `preq` was out of the queue, another context may have lifted the refusal, called `elevator_submit` and
        // found nothing to send. Nobody would call again, so if `submit_calls` has moved we try once more.
        const u32 calls_now = pdd[drive].submit_calls;
        if (calls_now == calls)
            return result;
        calls = calls_now;
    }
}

preq_struct *elevator_dequeue(u32 drive_index)
{
    physical_drive_data &drive = pdd[drive_index];
    spin_guard guard(Elevator_Lock);

    preq_struct *preq;
    if (!drive.int_q.empty()) {
        preq = drive.int_q.pop_front();
    } else if (drive.requeued_slot) {
        preq = drive.requeued_slot;
        drive.requeued_slot = nullptr;
    } else if (!drive.elev_q.empty()) {
        preq = take_from_sweep(drive);
    } else {
        preq = drive.lowP_q.pop_front();
    }

    if (preq)
        --drive.pdd_queued;
    return preq;
}

void prioritize_area(u8 unit, u64 first_block, u64 end_block)
{
    prioritized_lp_reqs_cache_retry += promote_flushes([=](const logical_request *flush) {
        return flush->unit == unit && flush->block < end_block && first_block < flush->block + flush->block_count;
    });
}

void prioritize_logical_request(const logical_request *lreq)
{
    prioritized_lp_reqs_lock_wait += promote_flushes([=](const logical_request *flush) { return flush == lreq; });
}

void queue_AQF_waiting_drive(u32 adapter, u32 drive)
{
    interrupts_off lock;
    waiting_drives &waiting = AQF[adapter];
    if (!waiting.queued[drive])
        waiting.ring[(waiting.head + waiting.count++) % MAX_DRIVES] = drive;
    waiting.queued[drive] = true;
}

void dequeue_AQF_waiting_drive(u32 adapter, u32 drive)
{
    interrupts_off lock;
    waiting_drives &waiting = AQF[adapter];
    const u32 first = waiting.count != 0 ? waiting.ring[waiting.head] : MAX_DRIVES;

    if (first != MAX_DRIVES && elevator_submit(first) == QDR_ACCEPTED && waiting.count != 0 &&
        waiting.ring[waiting.head] == first) {
        waiting.head = (waiting.head + 1) % MAX_DRIVES;
        waiting.count--;
        waiting.queued[first] = false;
    }
    if (drive != first && pdd[drive].pdd_queued != 0 && pdd[drive].pdd_outstanding == 0)
        queue_AQF_waiting_drive(adapter, drive);
}

}  // namespace tarvo
