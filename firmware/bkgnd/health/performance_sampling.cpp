// Samples the queues and the free resources for the performance statistics.
#include "firmware/bkgnd/health/performance_sampling.h"

#include <algorithm>

#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/lines/line_table.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

constexpr u32 FINE_TICKS_PER_INTERVAL = 10000;

u32 intervals_since_last_tick(u32 now)
{
    return (now - pms_last_tick_time + FINE_TICKS_PER_INTERVAL / 2) / FINE_TICKS_PER_INTERVAL;
}

template <typename Word>
void add_sample(pms_layout<Word> &sums)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        sums.VolumeData[unit].VOL_ave_queue_depth +=
            IoPathVars.unit_io_count[unit] + cache.cache_volume[unit].flush_reqs;
    sums.free_physical_reqs += physical_requests_available();
    sums.free_logical_reqs += IoPathVars.free_logicals;
    sums.free_total_xbuf_sectors += MEM_Avail(MEM_XRRAM);
    sums.free_largest_xbuf_sectors += MEM_Largest(MEM_XRRAM);
    sums.free_total_heap_space += MEM_Avail(MEM_LPRAM);
    sums.locked_stripes += locked_stripes;
    sums.locked_stripe_waiting += locked_stripe_waiting;
    sums.free_write_cache_sectors += cache.available_write_lines * LINE_BLOCKS;
    sums.dirty_cache_lines += DirtyQLength();
}

}  // namespace

void pms_timer_tick()
{
    assert_interrupts_off();
    const u32 now = OS_LP_Timer();
    pms_record.sample_interval += intervals_since_last_tick(now);
    pms_last_tick_time = now;
    pms_record.percent_busy = pms_calculate_percent_busy();
    if (!IoPathVars.pms_running)
        return;
    ++pms_timer_interrupts;
    add_sample(pms_record);
}

u32 pms_snapshot(pms_reply &copy, bool need_sample)
{
    assert_interrupts_off();
    std::ranges::transform(pms_record.words(), copy.words().begin(), &shared<u32>::get);

    const u32 now = OS_LP_Timer();
    copy.sample_interval += intervals_since_last_tick(now);
    if (IoPathVars.cmds != 0)
        copy.percent_active += now - logical_io_start_time;

    if (pms_timer_interrupts != 0 || !need_sample)
        return pms_timer_interrupts;
    add_sample(copy);
    return 1;
}

}  // namespace tarvo
