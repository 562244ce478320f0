// A write of the host: posted into write lines and answered at once, parked, or sent through to the drives.
//
// Backup power is switched on and the lines are marked dirty in one hold of the global lock, or the Flush task could
// find the cache empty and switch it off again. The data is copied next, then the dirty maps are stored, and only then
// is the host answered.
#include "firmware/cache/host/posted_write.h"

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/flush/flush_order.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/host/transfer.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/allocation.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/cache/status/preservation.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {
namespace {

// `seq_w_trend` loses this part of itself with each write, and gains the step with each that is sequential.
constexpr u32 TREND_DECAY = 128;
constexpr u32 TREND_STEP = 8;

constexpr u32 LONG_STREAM_WRITE_BLOCKS = 64;
constexpr u32 LONGEST_SHORT_WRITE_BLOCKS = 128;
constexpr u32 MOST_DPW_STEPS = 16;

// For `flushes_lag_behind`: a volume with less than this part of the lines is not to blame for their shortage, and so
// long after a read of the host another may follow.
constexpr u32 SMALL_SHARE = 256;
constexpr u32 READ_PAUSE_LP_TICKS = 100;

// ---- Whether to post.

bool state_allows_posting(volume_state_code state)
{
    return state == VOL_OK || state == VOL_DEGRADED || state == VOL_NEEDS_REBUILD || state == VOL_REBUILDING;
}

// Backed memory is as safe as the media, unless it has no backup or a later flush will only move the data into the
// drives' own caches.
bool has_to_reach_media(const logical_request *lreq)
{
    return lreq->request_type.has(RT_FORCED_TO_MEDIA) &&
           (global_ris->ctlr.drive_cfg_flags.has(DRIVE_CFG_HONOUR_FUA) || allow_caching_despite_fbwc_state() ||
            unit_has_drive_caches_on(lreq->unit));
}

// The write may have a torn row to mend, or be counted among those in flight until it comes back from the drives.
bool has_set_out_before(const logical_request *lreq)
{
    return lreq->request_type.has(RT_REPEATED | RT_COUNTED_WRITE);
}

// A task that drains the cache would wait for as long as the host goes on filling it.
bool may_be_posted(const logical_request *lreq, const cache_volume_record &volume)
{
    return lreq->command == BMIC_WRITE && !has_set_out_before(lreq) && !cache.write_through_reasons &&
           cache.waiting_for_bufs_to_flush == 0 && (!volume.ssd_volume || volume.parity_volume) &&
           state_allows_posting(lreq->volume->volume_state) && !leaves_data_out(lreq) && !has_to_reach_media(lreq);
}

// Tells whether the write is sequential.
bool follow_trend(const logical_request *lreq, cache_volume_record &volume)
{
    const bool sequential =
        lreq->block == volume.next_write_lba || find_line_in_set(lreq->cache.cache_line - 1, lreq->unit) != NO_LINE;
    volume.seq_w_trend += (sequential ? TREND_STEP : 0) - volume.seq_w_trend / TREND_DECAY;
    volume.active = true;
    return sequential;
}

// A stream that keeps all drives busy by itself gains nothing from the cache, which would cost the buses a copy.
bool stream_outruns_cache(const logical_request *lreq, const cache_volume_record &volume)
{
    const logical_data *ld = lreq->volume;
    return lreq->block == volume.next_write_lba && lreq->block_count >= LONG_STREAM_WRITE_BLOCKS &&
           (volume.bandwidth_bound || (!volume.parity_volume && cache.many_drives)) &&
           average_host_queue_depth() * lreq->block_count >
               u32{ld->distribution_factor} * ld->primary_drive_count * global_ris->array_config.unit_count;
}

bool worth_posting(const logical_request *lreq, const cache_volume_record &volume, bool sequential)
{
    const cache_cfg_bits options = global_ris->ctlr.cache_cfg_flags;
    if (options & CACHE_CFG_POST_ONLY_STREAMS)
        return sequential;
    return (options & CACHE_CFG_POST_LONG_WRITES) || !stream_outruns_cache(lreq, volume);
}

// ---- Getting lines.

bool half_the_lines_are_free()
{
    return cache.available_write_lines >= cache.num_write_cache_lines / 2;
}

bool has_its_turn(const logical_request *lreq, const cache_volume_record &volume)
{
    return (lreq->request_type & RT_CACHE_RETRY) || (half_the_lines_are_free() && !requests_wait_for_lines()) ||
           (volume.waiting_for_lines.empty() && !unit_hogging_write_cache(volume));
}

bool get_write_lines(logical_request *lreq, const cache_volume_record &volume)
{
    return count_write_lines(own_lines(lreq)) == lreq->cache.line_count ||
           (has_its_turn(lreq, volume) && cache_allocate_lines(lreq, line_purpose::posted_write));
}

bool worth_waiting_for_lines(const logical_request *lreq, const cache_volume_record &volume, bool sequential)
{
    const cache_cfg_bits options = global_ris->ctlr.cache_cfg_flags;
    return !(options & CACHE_CFG_NEVER_WAIT_FOR_LINES) &&
           (sequential || !volume.bandwidth_bound || lreq->block_count <= LONGEST_SHORT_WRITE_BLOCKS ||
            (options & CACHE_CFG_POST_LONG_WRITES));
}

// Each flush that a write meets makes later ones less likely to claim their lines.
bool meets_flush_that_claims_a_line(logical_request *lreq, cache_volume_record &volume)
{
    for (u32 line : own_lines(lreq)) {
        if (line == NO_LINE || !usage_of(line).has(F_Lock))
            continue;
        if (volume.disable_DPW < MOST_DPW_STEPS * volume.dpw_step)
            volume.disable_DPW += volume.dpw_step;
        if (line_entry(line).flags.has(NoNewWrt)) {
            lreq->cache.blocking_line = line;
            return true;
        }
    }
    if (volume.disable_DPW != 0)
        volume.disable_DPW--;
    return false;
}

// ---- Posting.

// A line that is being flushed stays out of the queue: the flush's completion puts it back.
void mark_written(u32 line, u32 blocks, bool sequential, u32 now)
{
    cache_line_entry &entry = line_entry(line);
    const bool joins_queue = !usage_of(line).has(F_Lock) && !entry.dq_node;
    make_line_dirty(line);
    if (joins_queue)
        DirtyQAddSimple(line);

    if (usage_of(line).has(F_Lock))
        entry.ND_bits |= blocks;
    entry.V_bits |= blocks;
    entry.D_bits |= blocks;
    entry.I_bits &= ~blocks;
    entry.flags &= ~FSkipped;
    entry.sequential_write = sequential;
    entry.write_time = now;
}

// Lines are running out, and the volume has few flushes in flight although nothing else keeps its drives busy.
bool flushes_lag_behind(const cache_volume_record &volume, u32 now)
{
    return !half_the_lines_are_free() &&
           !global_ris->ctlr.more_cache_cfg_flags.has(FLUSH_NO_HOST_THROTTLE | FLUSH_ONLY_ON_DEMAND) &&
           queued_lines(volume) >= cache.num_write_cache_lines / SMALL_SHARE &&
           volume.flush_reqs < present_flush_limit(volume).with_host_reads / 2 &&
           IoPathVars.active_host_read_count == 0 && now - IoPathVars.last_host_read_time > READ_PAUSE_LP_TICKS;
}

cache_op_status post(logical_request *lreq, cache_volume_record &volume, bool sequential)
{
    const u32 now = HAL_API_Timer_ReadLPTimer();
    {
        one_hold lock;
        turn_batteries_on();
        for (u32 index = 0; index < lreq->cache.line_count; index++)
            mark_written(lreq->cache.cache_lines[index], blocks_in_line(lreq, index), sequential, now);
    }
    volume.last_write_time = now;
    pms_count(lreq->unit, &pms_volume_data::VOL_posted_writes);
    xfer_cache_data(lreq);

    if (flushes_lag_behind(volume, now)) {
        cache.flash_flush_total++;
        wake_flush_task();
    }
    return CACHE_OP_COMPLETED;
}

cache_op_status park(logical_request *lreq, cache_wait_kind kind)
{
    queue_cache_retry(lreq, kind);
    return CACHE_OP_PARKED;
}

cache_op_status write_back(logical_request *lreq, cache_volume_record &volume, bool sequential)
{
    if (cache_memory_failed())
        return bypass_failed_memory(lreq, CACHE_FAILED_WRITE_TO_FAILED_VOLUME, CACHE_FAILED_WRITE_THROUGH);

    check_lines_in_cache(lreq, lreq->cache.line_count);
    if (wait_for_read_data(lreq))
        return park(lreq, WAIT_FOR_FILL);
    if (meets_flush_that_claims_a_line(lreq, volume))
        return park(lreq, WAIT_FOR_FLUSH);
    if (get_write_lines(lreq, volume))
        return post(lreq, volume, sequential);
    if (worth_waiting_for_lines(lreq, volume, sequential))
        return park(lreq, WAIT_FOR_WRITE_LINES);
    return bypass_or_park(lreq, CACHE_FAILED_WRITE_WITHOUT_LINES);
}

}  // namespace

cache_op_status cache_write(logical_request *lreq)
{
    cache_volume_record &volume = cache.cache_volume[lreq->unit];
    const bool allowed = may_be_posted(lreq, volume) && !others_keep_lines_clean(lreq);
    const bool sequential = allowed && follow_trend(lreq, volume);
    const bool posted = allowed && worth_posting(lreq, volume, sequential);
    if (!(lreq->request_type & RT_CACHE_RETRY))
        volume.next_write_lba = lreq->block + lreq->block_count;

    return posted ? write_back(lreq, volume, sequential) : bypass_or_park(lreq, CACHE_FAILED_WRITE_THROUGH);
}

}  // namespace tarvo
