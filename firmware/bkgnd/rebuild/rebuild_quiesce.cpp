// What a high rebuild priority buys: shorter queues for the host, and windows in which its I/O is held back, so that
// the heads of rotating drives stay where the rebuild is.
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/request_type.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Values of rebuild_priority. Up to the first the rebuild takes its turn like any other I/O.
constexpr u8 PRIORITY_MEDIUM = 64;
constexpr u8 PRIORITY_MEDIUM_HIGH = 68;
constexpr u8 PRIORITY_HIGH = 72;
constexpr u8 PRIORITY_HIGHER = 76;
constexpr u8 PRIORITY_SINGLE_REQUEST = 117;
constexpr u8 PRIORITY_RAPID = 118;

constexpr u16 RAPID_ROTATING_QUEUE_DEPTH = 4;
constexpr u32 NO_WINDOW = 0xFFFFFFFF;
constexpr u32 HEARTBEATS_PER_EVALUATION = 16;
constexpr u32 MS = LP_TIMER_PER_SECOND / 1000;

struct window_policy {
    u8 priority;
    u32 period;  // in heartbeats
    u32 length;
    u32 good_rate;  // blocks a heartbeat at which the rebuild needs no help
};

constexpr window_policy WINDOW_POLICIES[] = {
    {PRIORITY_MEDIUM_HIGH, 2, 100 * MS, 0x6000},
    {PRIORITY_HIGH, 2, 150 * MS, 0xC000},
    {PRIORITY_HIGHER, 2, 200 * MS, 0xC000},
    {PRIORITY_RAPID, 1, 200 * MS, 0x12000},
};

// The window is read without a lock; the statistics are under the global one.
struct {
    shared<u32> window_end = NO_WINDOW;  // on the fine timer
    shared<u32> window_length;
    shared<bool> cancelled;

    struct {
        u32 blocks;  // since the last evaluation
        u32 blocks_in_windows;
        u64 total_in_windows;
        u64 total_rebuilt;
        u32 heartbeats;
        u32 skipped;
        u32 implemented;
        bool skipping;
    } statistics;
} rebuild_quiesce;

bool priority_is_high()
{
    return global_ris && global_ris->ctlr.rebuild_priority > PRIORITY_MEDIUM;
}

bool is_rotating(unsigned drive)
{
    return drive_params[drive].rpm != RPM_SOLID_STATE;
}

void end_window_after(u32 length)
{
    const u32 end = HAL_API_Timer_ReadLPTimer() + length;
    rebuild_quiesce.window_length = length;
    rebuild_quiesce.window_end = end == NO_WINDOW ? 0 : end;
}

void evaluate_progress(const window_policy &policy)
{
    auto &statistics = rebuild_quiesce.statistics;
    statistics.total_in_windows += statistics.blocks_in_windows;
    statistics.skipping = statistics.blocks_in_windows <= statistics.blocks / 4 &&
                          statistics.blocks / HEARTBEATS_PER_EVALUATION > policy.good_rate;
    (statistics.skipping ? statistics.skipped : statistics.implemented)++;
    statistics.blocks = statistics.blocks_in_windows = 0;
}

u16 host_queue_depth(unsigned drive)
{
    const u16 usual = drive_params[drive].qdepth_limit;
    switch (global_ris->ctlr.rebuild_priority) {
    case PRIORITY_MEDIUM_HIGH:
        return usual - usual / 4;
    case PRIORITY_HIGHER:
        return usual / 4;
    case PRIORITY_SINGLE_REQUEST:
        return 1;
    case PRIORITY_RAPID:
        return is_rotating(drive) ? RAPID_ROTATING_QUEUE_DEPTH : 1;
    default:
        return usual / 2;
    }
}

bool takes_part(const logical_data *volume, unsigned drive)
{
    if (drive == rp.source_drive || drive == rp.drive_rebuilding)
        return true;
    return rp.source_drive == REBUILD_NO_DRIVE && has_parity(volume) &&
           map_drive_to_parity_group(drive, volume).group ==
               map_drive_to_parity_group(rp.drive_rebuilding, volume).group;
}

void set_queue_limits()
{
    interrupts_off lock;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        drive_params[drive].rebuild_queue_depth = 0;
    if (!IoPathVars.rebuild_running || !priority_is_high() || rp.drive_rebuilding == REBUILD_NO_DRIVE)
        return;

    const logical_data *volume = rp_logical;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned drive = serving_drive(volume, volume->drive_map[slot]);
        if (takes_part(volume, drive))
            drive_params[drive].rebuild_queue_depth = host_queue_depth(drive);
    }
}

// A drive whose requests have all been held back has no completion coming that would send the next.
void close_window()
{
    rebuild_quiesce.window_end = NO_WINDOW;
    interrupts_on unlocked;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (pdd[drive].pdd_outstanding == 0 && pdd[drive].pdd_queued != 0)
            restart_device(drive);
}

void open_window_if_due()
{
    interrupts_off lock;
    const u32 heartbeat = ++rebuild_quiesce.statistics.heartbeats;
    if (rebuild_quiesce.cancelled || background_paused || host_background_paused || disabled_background_paused ||
        !global_ris)
        return;

    for (const window_policy &policy : WINDOW_POLICIES) {
        if (policy.priority != global_ris->ctlr.rebuild_priority || heartbeat % policy.period != 0)
            continue;
        if (heartbeat % HEARTBEATS_PER_EVALUATION == 0)
            evaluate_progress(policy);
        if (!rebuild_quiesce.statistics.skipping)
            end_window_after(policy.length);
        return;
    }
}

}  // namespace

bool rebuild_quiesce_window_open()
{
    const u32 end = rebuild_quiesce.window_end;
    return end != NO_WINDOW && end - HAL_API_Timer_ReadLPTimer() <= rebuild_quiesce.window_length;
}

bool is_disk_io_quiesced_for_rebuild(unsigned drive)
{
    return is_rotating(drive) && rebuild_quiesce_window_open();
}

void quiesce_for_rebuild()
{
    // What the last window has held back goes before the next one opens. Otherwise, with a window in every heartbeat, a
    // request would wait for the rebuild's next command to its drive, and that can be long in coming.
    if (rebuild_quiesce.window_end != NO_WINDOW && !rebuild_quiesce_window_open())
        close_window();
    open_window_if_due();
}

void update_rebuild_quiescing_end(unsigned drive, lreq_type request_type)
{
    if (!competes_with_rebuild(request_type) || drive_params[drive].rebuild_queue_depth == 0)
        return;
    interrupts_off lock;
    if (is_disk_io_quiesced_for_rebuild(drive))
        end_window_after(rebuild_quiesce.window_length);
}

void check_rebuild_qdepth()
{
    {
        interrupts_off lock;
        rebuild_quiesce.statistics = {};
    }
    set_queue_limits();
    close_window();
}

void rebuild_quiesce_cancel()
{
    rebuild_quiesce.cancelled = true;
    if (rebuild_quiesce.window_end != NO_WINDOW)
        close_window();
}

void rebuild_quiesce_cancel_on_blocking_io(lreq_type request_type_of_waiter)
{
    if ((request_type_of_waiter & RT_REBUILD) && priority_is_high())
        rebuild_quiesce_cancel();
}

void rebuild_quiesce_cancel_for_pause()
{
    if (IoPathVars.rebuild_running && priority_is_high())
        rebuild_quiesce_cancel();
}

void rebuild_quiesce_allow()
{
    rebuild_quiesce.cancelled = false;
}

void rebuild_quiesce_count_blocks(u32 blocks)
{
    interrupts_off lock;
    rebuild_quiesce.statistics.blocks += blocks;
    rebuild_quiesce.statistics.total_rebuilt += blocks;
    if (rebuild_quiesce_window_open())
        rebuild_quiesce.statistics.blocks_in_windows += blocks;
}

void print_rebuild_quiesce_progress()
{
    interrupts_off lock;
    const auto &statistics = rebuild_quiesce.statistics;
    const u64 per_kib_second = KiB / BLOCK_BYTES * statistics.heartbeats;
    if (per_kib_second != 0 && statistics.total_in_windows != 0)
        UART_Print(0, "  avg quiesce rate                 = %lu KiB/sec\n",
                   statistics.total_in_windows / per_kib_second);
    if (per_kib_second != 0 && statistics.total_rebuilt != 0)
        UART_Print(0, "  avg rebuild rate(current setting)= %lu KiB/sec\n", statistics.total_rebuilt / per_kib_second);
    UART_Print(0, "  Skipped Quiesce: %u  Implemented Quiesce: %u\n", statistics.skipped, statistics.implemented);
}

}  // namespace tarvo
