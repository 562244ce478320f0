// Getting cached data out of the way.
#include "firmware/cache/drain.h"

#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u32 TRIES_FOR_STUCK_LINES = 3;

bool drives_are_done()
{
    return cache.read_ahead_reqs_pending == 0 && cache.flush_write_reqs_pending == 0 && DirtyQLength() == 0;
}

bool is_idle(bool send_retries)
{
    return drives_are_done() && cache.dma_requests_pending == 0 && !(send_retries && cache_has_parked_requests());
}

// Fills and flushes end when their drives answer or time out, and whoever serves the host runs the parked requests.
template <typename Condition>
void wait_for(Condition met, bool send_retries)
{
    const auto run_parked_requests = [=] {
        if (send_retries && cache.retries_ready && serves_host_requests())
            dispatch_cache_retries();
    };
    wait_without_limit([=] { return met() || threads_should_stop; }, run_parked_requests);
}

bool belongs_to(u32 line, u64 units)
{
    return line_entry(line).unit != NO_LINE_UNIT && (units & unit_bit(line_entry(line).unit));
}

bool any_line_of(u64 units, line_usage usage)
{
    for (u32 line = 0; line < cache.num_real_cache_lines; line++)
        if (usage_of(line).has(usage) && belongs_to(line, units))
            return true;
    return false;
}

// The volumes take no more requests, or the Parse task is the caller: so no new ones come while this waits.
void pre_invalidate_cache(u64 units)
{
    wait_without_limit([=] { return !any_line_of(units, R_Lock | F_Lock | DMA_Wr | DMA_Rd) || threads_should_stop; });
}

void invalidate_lines_of(u64 units)
{
    pre_invalidate_cache(units);
    if (threads_should_stop)
        return;

    bool data_left = false;
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        if (belongs_to(line, units)) {
            invalidate_cache_line(line);
            signal_waiting_requests(line, WAIT_FOR_FLUSH);
        }
        data_left |= line_entry(line).V_bits != 0 || usage_of(line).has(R_Lock);
    }
    cache.cache_holds_data = data_left;
    signal_write_lines_free();

    // If that was the last dirty data, the task switches backup power off.
    wake_flush_task();
}

// A FAILED volume keeps its lines, and gets them when its drives are back.
u64 units_without_use_for_lines()
{
    u64 units = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const volume_state_code state = get_logical_data(unit)->volume_state;
        if (state != VOL_FAILED && volume_state_attributes(state).has(VOL_ATTR_DROP_CACHED_DATA))
            units |= unit_bit(unit);
    }
    return units;
}

// The drives that are away may hold enough of the volume to serve it by themselves, and would never hear of a loss.
bool may_return_unaware(unsigned unit)
{
    const logical_data *layout = get_logical_data(unit);
    u32 absent = 0;
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        absent += !drive_params[layout->occupant(slot)].drive_present;
    return is_dormant(unit) || absent >= layout->primary_drive_count;
}

u64 failed_units_that_can_admit_loss()
{
    u64 units = 0;
    for (unsigned unit : units_in_use())
        if (get_logical_data(unit)->volume_state == VOL_FAILED && !may_return_unaware(unit))
            units |= unit_bit(unit);
    return units;
}

// The drives learn of the loss before it happens, or after a power cut the volume could come back as if nothing had.
// False if some drives have left before they could learn of it: the lines must then be kept.
bool admit_loss(u64 units)
{
    unit_bitmap &lost = global_ris->ctlr.lost_cache_volume_map;
    u64 admitted = 0;
    for (unsigned unit : bits_in(units)) {
        if (lost.has(unit) || !any_line_of(unit_bit(unit), Dirty_ | Stuck_))
            continue;
        sob_alert("U%02u has failed: its data in the write cache is given up\n", unit);
        lost.add(unit);
        admitted |= unit_bit(unit);
    }
    if (admitted == 0)
        return true;

    save_ris_and_wait();
    if ((admitted & ~failed_units_that_can_admit_loss()) == 0)
        return true;
    for (unsigned unit : bits_in(admitted))
        lost.remove(unit);
    save_ris_needed = true;
    return false;
}

}  // namespace

bool cease_cache_activity(bool send_retries)
{
    assert_task_context();
    if (!cache.tables_allocated)
        return true;
    UART_Print(0, "cease_cache_activity, send_retries=%u task_id=%d\n", send_retries, current_task_id());

    interrupts_off lock;
    cache.waiting_for_bufs_to_flush++;  // or a busy host would go on filling it
    wake_flush_task();
    wait_for(drives_are_done, send_retries);
    for (u32 tries = 0; tries < TRIES_FOR_STUCK_LINES && cache.lines_perm_locked != 0; tries++) {
        if (send_retries)
            invalidate_cache_for_all_failed_volumes();
        reset_flush_errors();
        wait_for(drives_are_done, send_retries);
    }

    const host_io_held hold;  // or it would go on reading from it
    wait_for([=] { return is_idle(send_retries); }, send_retries);
    cache.waiting_for_bufs_to_flush--;
    return is_idle(send_retries) && cache.lines_perm_locked == 0;
}

bool invalidate_cache_pre_config()
{
    interrupts_off lock;
    if (cease_cache_activity(true))
        return true;
    if (!global_ris || IoPathVars.abnormal_volume_state)
        return false;

    // With dirty lines of other volumes the command is refused, and must not have cost the failed volumes theirs.
    const u64 units = failed_units_that_can_admit_loss();
    if (any_line_of(~units, Dirty_ | Stuck_) || !admit_loss(units))
        return false;
    invalidate_lines_of(units);
    return cease_cache_activity(true);
}

void invalidate_cache()
{
    interrupts_off lock;
    if (!cache.tables_allocated)
        return;

    // If the lock was given up after the cache was drained, a write may have been posted since, and would be lost here.
    DEBUG_ASSERT(!cache_holds_dirty_data());
    for (u32 line = 0; line < cache.total_cache_lines; line++)
        forget_line(line);
    cache.cache_holds_data = false;
}

void invalidate_cache_for_volume(u8 unit)
{
    interrupts_off lock;
    if (cache.tables_allocated)
        invalidate_lines_of(unit_bit(unit));
}

// In an abnormal state the volumes' states are not yet final.
void invalidate_cache_for_all_failed_volumes()
{
    interrupts_off lock;
    if (cache.tables_allocated && global_ris && !IoPathVars.abnormal_volume_state)
        invalidate_lines_of(units_without_use_for_lines());
}

void drop_outdated_lines(unsigned unit)
{
    interrupts_off lock;
    if (!cache.tables_allocated || !any_line_of(unit_bit(unit), Dirty_ | Stuck_))
        return;
    sob_alert("U%02u: what the write cache holds does not fit the data on its drives, and is discarded\n", unit);
    invalidate_cache_for_volume(static_cast<u8>(unit));
    cache.obsolete_data_discarded = true;
}

bool volume_has_stuck_lines(unsigned unit)
{
    interrupts_off lock;
    return cache.lines_perm_locked != 0 && any_line_of(unit_bit(unit), Stuck_);
}

bool failed_volume_has_posted_data()
{
    interrupts_off lock;
    u64 failed = 0;
    for (unsigned unit : units_in_use())
        if (get_logical_data(unit)->volume_state == VOL_FAILED)
            failed |= unit_bit(unit);
    return failed != 0 && cache.tables_allocated && any_line_of(failed, Dirty_ | Stuck_);
}

}  // namespace tarvo
