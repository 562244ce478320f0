// Which dirty line is flushed next.
//
// Lines that a request waits for go first. Then the volumes take turns, each in ascending order, so that the drives see
// sequential writes. A volume is passed over while its drives are busy, and a line while the host may still add to it.
#include "firmware/cache/flush/flush_order.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/dirty_tree.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {

u64 dirtyQlastTag[MAX_UNITS];

namespace {

constexpr u32 BUSY_DRIVE_REQUESTS = 32;
constexpr u32 ENDLESS_STREAM_TREND = 1024;  // its lines arrive sorted
constexpr u32 SPANS_LEFT_TO_A_STREAM = 4;

// A sequential line is young for twice the time that the flush of one takes.
constexpr u32 YOUTH_DIVISOR = 16;

more_cache_cfg_bits options()
{
    return global_ris->ctlr.more_cache_cfg_flags;
}

bool is_draining()
{
    return cache.waiting_for_bufs_to_flush != 0 || cache.power_up_flush;
}

bool drives_too_busy(const logical_data *ld)
{
    for (unsigned slot = 0; slot < ld->physical_drive_count; slot++) {
        const physical_drive_data &drive = pdd[serving_drive(ld, ld->drive_map[slot])];
        if (drive.pdd_outstanding + drive.pdd_queued < BUSY_DRIVE_REQUESTS)
            return false;
    }
    return true;
}

bool is_throttled(unsigned unit)
{
    if (is_draining())
        return false;

    const cache_volume_record &volume = cache.cache_volume[unit];
    const flush_limit &limit = present_flush_limit(volume);
    const u32 share = IoPathVars.active_host_read_count ? limit.with_host_reads : limit.without_host_reads;
    const u32 dirty_read_lines = cache.num_read_cache_lines - cache.available_read_lines;  // none, these days
    return (volume.flush_reqs > share && cache.flush_write_reqs_pending > dirty_read_lines / LINE_BLOCKS) ||
           (!options().has(FLUSH_DESPITE_BUSY_DRIVES) && drives_too_busy(unit_cfg(unit))) ||
           (options().has(FLUSH_ONLY_ON_DEMAND) && !requests_wait_for_lines());
}

bool is_young(u32 line)
{
    const cache_line_entry &entry = line_entry(line);
    return entry.sequential_write && !options().has(FLUSH_YOUNG_LINES) && !is_draining() &&
           HAL_API_Timer_ReadLPTimer() - entry.write_time < volume_of_line(line).acc_flush_lat / YOUTH_DIVISOR;
}

bool is_in_locked_stripe(u32 line)
{
    const cache_line_entry &entry = line_entry(line);
    const cache_volume_record &volume = volume_of_line(line);
    const bool matters = options().has(FLUSH_AVOID_LOCKED_STRIPES) ||
                         (!options().has(FLUSH_IGNORE_LOCKED_STRIPES) && volume.parity_volume && !volume.ssd_volume);
    return matters && stripe_locked_internal(entry.tag * LINE_BLOCKS, LINE_BLOCKS, entry.unit, unit_cfg(entry.unit));
}

bool is_held_back(u32 line)
{
    return usage_of(line).has(TOO_BUSY_TO_FLUSH) ||
           (volume_of_line(line).flush_reqs != 0 && (is_young(line) || is_in_locked_stripe(line)));
}

// As long as the drives take each line as it comes, there is nothing to gain by sorting.
void sort_arrivals(cache_volume_record &volume, bool throttled)
{
    if (volume.ssd_volume || volume.seq_w_trend >= ENDLESS_STREAM_TREND || options().has(FLUSH_IN_ARRIVAL_ORDER))
        return;
    while (volume.dq_head != NO_LINE && (volume.sorted_dq_len != 0 || throttled || is_held_back(volume.dq_head)))
        DirtyQAdd(volume.dq_head);
}

// When the sweep has come round without finding a line, the end of a flush or a short rest brings the next look.
u32 next_in_sweep(unsigned unit)
{
    const cache_volume_record &volume = cache.cache_volume[unit];
    u64 &position = dirtyQlastTag[unit];
    for (u32 wraps = 0; wraps < 2;) {
        const u32 line = next_sorted_line(unit, position);
        if (!is_held_back(line)) {
            cache.dirtyq_flush_sorted++;
            return line;
        }

        const u64 tag = line_entry(line).tag;
        wraps += tag <= position;
        position = options().has(FLUSH_SWEEP_BY_LINES) ? tag : round_up(tag + 1, u64{volume.flush_span}) - 1;
    }
    return NO_LINE;
}

u32 next_in_arrival_order(cache_volume_record &volume)
{
    for (u32 left = volume.simple_dq_len; left != 0; left--) {
        if (!is_held_back(volume.dq_head)) {
            cache.dirtyq_flush_unsorted++;
            return volume.dq_head;
        }
        DirtyQAddSimple(volume.dq_head);
    }
    return NO_LINE;
}

u32 next_of_volume(unsigned unit)
{
    cache_volume_record &volume = cache.cache_volume[unit];
    if (queued_lines(volume) == 0)
        return NO_LINE;

    const bool throttled = is_throttled(unit);
    sort_arrivals(volume, throttled);
    if (throttled || stream_may_grow(volume))
        return NO_LINE;

    const u32 line = volume.sorted_dq_len != 0 ? next_in_sweep(unit) : NO_LINE;
    return line != NO_LINE ? line : next_in_arrival_order(volume);
}

}  // namespace

bool stream_may_grow(const cache_volume_record &volume)
{
    return volume.seq_w_trend > STRONG_TREND && queued_lines(volume) <= SPANS_LEFT_TO_A_STREAM * volume.flush_span &&
           cache.available_write_lines >= cache.num_write_cache_lines / 2 && !is_draining() &&
           !requests_wait_for_lines() && HAL_API_Timer_ReadLPTimer() - volume.last_write_time < LP_TIMER_PER_SECOND;
}

bool flushes_wait_for_demand()
{
    return global_ris && options().has(FLUSH_ONLY_ON_DEMAND) && !is_draining() && cache.task_wait_status == 0 &&
           !DirtyQPriorityLinesWaiting();
}

flush_candidate DirtyQNext()
{
    assert_interrupts_off();
    if (const u32 line = DirtyQNextPriorityLine(); line != NO_LINE) {
        if (!usage_of(line).has(TOO_BUSY_TO_FLUSH))
            return {line, true};
        cache.priority_flush_line_busy++;
    }

    const u32 units = cache.last_pwrite_configured_unit + 1;
    for (u32 visited = 0; visited < units; visited++) {
        const unsigned unit = cache.dq_volume_cursor % units;
        cache.dq_volume_cursor = unit + 1;
        if (const u32 line = next_of_volume(unit); line != NO_LINE)
            return {line, false};
    }
    return {NO_LINE, false};
}

}  // namespace tarvo
