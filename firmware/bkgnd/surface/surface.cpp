// Surface analysis: when to scan, which units, and how far each scan has come. The levels do the reading.
//
// Scans are started, stopped and advanced under the global lock, because the background task, the host's first write
// and the completion of a non-blocking iteration all do so.
#include "firmware/bkgnd/surface/surface.h"

#include <algorithm>
#include <bit>

#include "firmware/drives/drive/spin.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u8> sa_safe_to_run;
shared<u32> surface_analysis_countdown_timer;
shared<u32> outstanding_non_blocking_ops;

namespace {

constexpr u32 TICKS_PER_TENTH = TICKS_PER_SECOND / 10;
constexpr u32 HOUR_TICKS = 60 * TICKS_PER_MINUTE;
constexpr u32 DAY_TICKS = 24 * HOUR_TICKS;

constexpr u32 SPARE_IDLE_TICKS = 57 * TICKS_PER_SECOND;
constexpr u32 SELECTION_PERIOD_TICKS = TICKS_PER_MINUTE;  // after one that found nothing
constexpr u32 RESCAN_TICKS = 14 * DAY_TICKS;
constexpr u32 INIT_SAVE_TICKS = 5 * TICKS_PER_MINUTE;
constexpr u64 INIT_SAVES_PER_PASS = 50;

// Values of surface_delay, in tenths of a second.
constexpr u32 DELAY_SCANS_OFF = 0;
constexpr u32 DELAY_NONE = 1;
constexpr u32 DELAY_DEFAULT = 30;
constexpr u32 LONGEST_QUICK_GAP = 10;

constexpr u32 SMALLEST_ITERATION_BLOCKS = 64;

// Values of pass_mode. From the last two on it alternates between them.
constexpr u8 SWEEP_NEW_VOLUMES = 0;
constexpr u8 SWEEP_ALL_ONCE = 1;
constexpr u8 SWEEP_DUE_EVEN = 2;
constexpr u8 SWEEP_DUE_ODD = 3;

constexpr u8 DAYS_PER_WARNING = 7;
constexpr u8 DAY_COUNT_AFTER_WRAP = 245;  // the warnings stay weekly, more or less

bool bkgnd_sleeping;  // under the global lock
u32 last_sa_time;
u32 last_full_scan_check;
u32 last_spindown_check_time;
u32 last_sa_pass_info_time;
u32 last_pass_counts[MAX_UNITS];
u64 next_single_block[MAX_UNITS];  // where to go on in a range that is taken block by block; 0 when none is

bool builds_redundancy(const logical_data *volume)
{
    return !(volume->surface.control & SURFACE_CHECK_ONLY) && !(volume->surface.flags & SURFACE_INIT_COMPLETE);
}

bool can_be_scanned(const logical_data *volume)
{
    return volume->volume_state == VOL_OK && is_redundant(volume) && volume->fault_tolerance_mode < RAID_API_LEVELS;
}

void save_if_older_than(u32 ticks)
{
    const u32 last = last_save_ris_time;
    if (last == 0 || OS_time_get() - last > ticks)
        save_ris();
}

// ---- Transfer memory: one iteration of every scan should fit into one allocation.

struct scan_size {
    unsigned unit;
    u32 drives;
    u32 strip;
    u32 blocks;
};

// A direct volume has no strips, so the host may have named none. The record then says a single block.
u32 strip_to_scan(const logical_data *volume)
{
    constexpr u32 SMALLEST_OF_DIRECT_VOLUME = 128;
    const u32 strip = volume->distribution_factor;
    return volume->data_distribution_mode == DISTRIBUTION_DIRECT ? std::max(strip, SMALLEST_OF_DIRECT_VOLUME) : strip;
}

// Returns the blocks that the scans take at that size.
u32 shrink_scans(scan_size *scans, unsigned count, unsigned shift)
{
    u32 used = 0;
    for (scan_size *scan = scans; scan < scans + count; scan++) {
        scan->blocks = std::max(scan->strip >> shift, std::min(scan->strip, SMALLEST_ITERATION_BLOCKS));
        used += scan->drives * scan->blocks;
    }
    return used;
}

void balance_mem_usage_for_surface()
{
    assert_interrupts_off();
    scan_size scans[MAX_UNITS];
    unsigned count = 0;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (sa.unit[unit].scanning)
            scans[count++] = {unit, unit_cfg(unit)->physical_drive_count, strip_to_scan(unit_cfg(unit)), 0};
    std::sort(scans, scans + count, [](const scan_size &a, const scan_size &b) {
        return a.strip != b.strip ? a.strip < b.strip : a.unit < b.unit;
    });

    const u32 largest = get_xrram_max_alloc_size_in_sectors();
    u32 used = sa.memory_demand = shrink_scans(scans, count, 0);
    for (unsigned shift = 1; used > largest && shift < 8 * sizeof(logical_data::distribution_factor); shift++)
        used = shrink_scans(scans, count, shift);

    // What is left over goes to the small strips first.
    for (scan_size *scan = scans; scan < scans + count; scan++) {
        if (scan->blocks < scan->strip && used + scan->drives * scan->blocks <= largest) {
            used += scan->drives * scan->blocks;
            scan->blocks *= 2;
        }
        sa.unit[scan->unit].pending_blocks = scan->blocks;
    }
    sa.memory_shortfall = sa.memory_demand - used;
}

// ---- Starting and stopping.

// The unit stays due for a whole pass. An iteration that is still in flight must not count towards that.
void stop_scan(unsigned unit)
{
    assert_interrupts_off();
    scan_entry &scan = sa.unit[unit];
    if (!scan.scanning.exchange(0))
        return;
    scan.selected = 0;
    scan.retry_blocking = scan.in_flight;
    next_single_block[unit] = 0;
    unit_cfg(unit)->surface.position = unit_cfg(unit)->offset_to_data;
    balance_mem_usage_for_surface();
}

// The completions of an iteration in flight are still counted.
void forget_scan(unsigned unit)
{
    scan_entry &scan = sa.unit[unit];
    scan.scanning = 0;
    scan.selected = 0;
    scan.retry_blocking = scan.in_flight;
    next_single_block[unit] = 0;
    scan.complete_time = 0;
    scan.inconsistency_seen = 0;
    scan.reported_inconsistencies = 0;
    scan.inconsistent_block = 0;
}

void take_up_rescan_request(logical_data *volume)
{
    if (!(volume->surface.control & SURFACE_RESCAN_REQUESTED))
        return;
    volume->surface.control &= ~SURFACE_RESCAN_REQUESTED;
    volume->surface.flags &= ~SURFACE_INIT_COMPLETE;
    volume->surface.position = volume->offset_to_data;
}

u32 read_errors_of_members(unsigned unit)
{
    u32 sum = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const monitor_data &data = drive_params[drive].mp_saved;
        if (drive_in_unit(drive, unit))
            sum += data.rd_errs_hard + data.rd_errs_retry_rec + static_cast<u32>(data.rd_errs_ecc_rec);
    }
    return sum;
}

void start_scan(unsigned unit, u32 now)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    take_up_rescan_request(volume);

    // Redundancy that is missing comes before the check of any that exists.
    sa.quick_start = builds_redundancy(volume);
    for (unsigned other = 0; sa.quick_start && other < MAX_UNITS; other++)
        stop_scan(other);
    for (shared<u64> &block : sa.drive_block)
        block = 0;
    sa.last_unit = unit;

    scan_entry &scan = sa.unit[unit];

    // A pass that the last start left unfinished goes on from there. The rows before it may have been torn by a power
    // cut since, so the unit stays due for a pass that begins at its beginning.
    scan.selected = volume->surface.position <= volume->offset_to_data;
    scan.select_time = now;
    scan.pass_start_time = OS_time_get();
    scan.read_error_sum = read_errors_of_members(unit);
    scan.blocks_to_save = volume->blocks_per_drive / INIT_SAVES_PER_PASS;
    scan.inconsistency_seen = 0;
    scan.good_operations = SCAN_TRUSTED_OPERATIONS;
    if (!(volume->surface.flags & SURFACE_INCONSISTENT))
        scan.reported_inconsistencies = 0;
    volume->surface.flags &= ~SURFACE_UNREADABLE_THIS_PASS;
    scan.flags_at_start = volume->surface.flags;
    scan.scanning = 1;
    balance_mem_usage_for_surface();
    scan.iteration_blocks = scan.pending_blocks;
}

void complete_scan_operation(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    surface_state &surface = volume->surface;
    scan_entry &scan = sa.unit[unit];

    const u32 now = OS_time_get();
    sa.last_complete_time = scan.complete_time = now;
    ++surface.pass_count;
    surface.starts_this_pass = 0;
    surface.last_pass_duration_s = (now - scan.pass_start_time) / TICKS_PER_SECOND;

    const bool readable_again =
        (surface.flags & (SURFACE_UNREADABLE_BLOCKS | SURFACE_UNREADABLE_THIS_PASS)) == SURFACE_UNREADABLE_BLOCKS;
    const bool built = builds_redundancy(volume);
    if (!scan.inconsistency_seen)
        surface.flags &= ~SURFACE_INCONSISTENT;
    if (readable_again)
        surface.flags &= ~SURFACE_UNREADABLE_BLOCKS;
    if (built) {
        surface.flags |= SURFACE_INIT_COMPLETE;
        surface.flags &= ~SURFACE_INIT_REQUIRED;
    }
    const bool whole = scan.selected;
    stop_scan(unit);
    scan.selected = whole;

    if (readable_again)
        _log_event(EVENT_SURFACE_PASS_DONE, unit);
    if (built) {
        _log_event(EVENT_SURFACE_INITIALISED, unit);
        save_ris();
    }
}

// ---- Selecting.

bool shares_drive_with_a_scan(unsigned unit)
{
    for (unsigned other = 0; other < MAX_UNITS; other++)
        for (unsigned drive = 0; sa.unit[other].scanning && drive < MAX_DRIVES; drive++)
            if (drive_in_unit(drive, other) && drive_in_unit(drive, unit))
                return true;
    return false;
}

bool drives_give_cause(unsigned unit)
{
    return count_bad_blocks_in_volume(unit) != 0 || (IoPathVars.diags_options & DIAGS_ALWAYS_SCAN) ||
           read_errors_of_members(unit) != sa.unit[unit].read_error_sum;
}

// A volume without redundancy yet, or else the one whose last pass is oldest. MAX_UNITS when none needs a scan.
unsigned select_unit()
{
    unsigned unbuilt = MAX_UNITS, oldest = MAX_UNITS;
    for (unsigned step = 1; step <= MAX_UNITS; step++) {
        const unsigned unit = (sa.last_unit + step) % MAX_UNITS;
        if (unit == 0)
            sa.pass_mode = sa.pass_mode == SWEEP_DUE_ODD ? SWEEP_DUE_EVEN : sa.pass_mode + 1;
        if (!does_unit_need_scan(unit))
            continue;
        if (unbuilt == MAX_UNITS && builds_redundancy(unit_cfg(unit)))
            unbuilt = unit;
        if (oldest == MAX_UNITS || sa.unit[unit].complete_time < sa.unit[oldest].complete_time)
            oldest = unit;
    }
    return unbuilt != MAX_UNITS ? unbuilt : oldest;
}

void start_another_scan(u32 now)
{
    interrupts_off lock;
    shared<u8> &limit = global_ris->ctlr.scan_limit;
    if (limit == 0 || limit > MAX_SCAN_LIMIT)
        limit = DEFAULT_SCAN_LIMIT;

    const unsigned running = count_volumes_being_scanned();
    if (running >= limit || running >= global_ris->array_config.unit_count || count_volumes_being_initialized() != 0 ||
        (last_full_scan_check != 0 && now - last_full_scan_check <= SELECTION_PERIOD_TICKS))
        return;

    const unsigned unit = select_unit();
    if (unit != MAX_UNITS) {
        start_scan(unit, now);
        return;
    }
    last_full_scan_check = OS_time_get();
    if (running == 0)
        sa.quick_start = 0;
}

// ---- Iterating.

// Parity moves to another drive with every strip, and behind the last one lies another volume: an iteration passes
// neither.
u32 blocks_of_iteration(unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    const u64 done = volume->surface.position - volume->offset_to_data;
    const u32 strip = strip_to_scan(volume);
    const u64 rest_of_strip = strip - done % strip;
    return static_cast<u32>(
        std::min({u64{sa.unit[unit].iteration_blocks}, rest_of_strip, volume->blocks_per_drive - done}));
}

// A new size begins with a strip, so that the iterations stay aligned.
void check_volume_surface_size(unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    if ((volume->surface.position - volume->offset_to_data) % strip_to_scan(volume) == 0)
        sa.unit[unit].iteration_blocks = sa.unit[unit].pending_blocks;
}

// Stops a scan that has lost its point. True when the unit is ready for an iteration.
bool prepare_iteration(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    scan_entry &scan = sa.unit[unit];
    if (scan.scanning && (!can_be_scanned(volume) || (volume->surface.control & SURFACE_RESCAN_REQUESTED))) {
        take_up_rescan_request(volume);
        stop_scan(unit);
    }
    if (!scan.scanning || scan.in_flight)
        return false;

    if (volume->surface.position - volume->offset_to_data >= volume->blocks_per_drive)
        volume->surface.position = volume->offset_to_data;
    check_volume_surface_size(unit);
    return true;
}

void advance(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    scan_entry &scan = sa.unit[unit];
    if (!scan.scanning || !can_be_scanned(volume) || (volume->surface.control & SURFACE_RESCAN_REQUESTED))
        return;

    const u32 step = blocks_of_iteration(unit);
    if (volume->surface.position + step >= volume->offset_to_data + volume->blocks_per_drive) {
        complete_scan_operation(unit);
        return;
    }
    volume->surface.position += step;
    if (scan.blocks_to_save >= step) {
        scan.blocks_to_save -= step;
        return;
    }
    scan.blocks_to_save = volume->blocks_per_drive / INIT_SAVES_PER_PASS;
    if (builds_redundancy(volume))
        save_if_older_than(INIT_SAVE_TICKS);
}

// One bad block must not keep the rest of its range from being dealt with. But each may take its drive long, so whoever
// waits for the background task needn't wait for the end of the range. Tells whether that has been reached.
bool iterate_blocking(unsigned unit, u64 first, u32 count)
{
    const logical_data *volume = unit_cfg(unit);
    const auto iterate = raid_api[volume->fault_tolerance_mode].surface_iteration;
    u64 &block = next_single_block[unit];
    if (block == 0 && iterate(static_cast<u8>(unit), first, count, true) != SURFACE_ITERATION_FAILED)
        return true;

    block = std::max(block, first);
    while (block < first + count && volume->volume_state == VOL_OK) {
        (void)iterate(static_cast<u8>(unit), block++, 1, true);  // the level notes what it finds
        if (background_task_is_awaited())
            return false;
    }
    block = 0;
    return true;
}

void iterate(unsigned unit)
{
    interrupts_off lock;
    if (!prepare_iteration(unit))
        return;

    const logical_data *volume = unit_cfg(unit);
    const raid_operations &level = raid_api[volume->fault_tolerance_mode];
    scan_entry &scan = sa.unit[unit];
    const u64 first = volume->surface.position;
    const u32 count = blocks_of_iteration(unit);

    if (!scan.retry_blocking && level.supports_non_blocking_background() && level.num_surface_operations(volume) != 0) {
        // Completions may come before the level has returned.
        scan.operations_left = level.num_surface_operations(volume);
        scan.in_flight = 1;
        ++outstanding_non_blocking_ops;
        interrupts_on unlocked;

        // A failure is reported like any other completion.
        (void)level.surface_iteration(static_cast<u8>(unit), first, count, false);
        return;
    }

    bool ended;
    {
        interrupts_on unlocked;
        ended = iterate_blocking(unit, first, count);
    }
    scan.retry_blocking = !ended;
    if (ended)
        advance(unit);
}

void sleep_while_every_scan_waits()
{
    interrupts_off lock;
    for (const scan_entry &scan : sa.unit)
        if (scan.scanning && !scan.in_flight)
            return;
    if (outstanding_non_blocking_ops != 0) {
        bkgnd_sleeping = true;
        suspend_until_complete();
    }
}

// ---- Deciding.

void spin_down_idle_spares(u32 now)
{
    if (now - last_spindown_check_time <= SPARE_IDLE_TICKS)
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_parms &parms = drive_params[drive];
        const bool idle = static_cast<s32>(now - parms.last_access_time) > static_cast<s32>(SPARE_IDLE_TICKS) &&
                          pdd[drive].pdd_outstanding == 0 && pdd[drive].pdd_queued == 0;
        if (parms.drive_present && idle && parms.drive_spin_state != DRIVE_SPUN_DOWN && inactive_spare(drive) &&
            !(parms.bad_drive_model_flags & BAD_MODEL_NEVER_SPIN_DOWN))
            // A spare that goes on spinning is tried again at the next check.
            (void)RequestDriveSpinUpOrDown(drive, false, nullptr, nullptr);
    }
    last_spindown_check_time = OS_time_get();
}

// A host that is never idle must not put scanning off for ever: the longer since the last pass, the less it takes.
// `delay` and `idle` are in tenths of a second.
bool time_to_scan(u32 now, u32 delay, u32 idle)
{
    const u32 since_pass = now - sa.last_complete_time;
    const u32 since_cycle = (now - last_sa_time) / TICKS_PER_TENTH;
    if (delay == DELAY_NONE || idle > delay)
        return true;
    if (delay == DELAY_DEFAULT && since_pass > 2 * DAY_TICKS && idle > 30 * DAY_TICKS / since_pass)
        return true;
    if (sa.quick_start)
        return idle > 0 || since_pass >= 8 * HOUR_TICKS || since_cycle >= std::min(delay / 5, LONGEST_QUICK_GAP);
    return since_pass > 3 * DAY_TICKS && since_cycle >= delay;
}

void count_day(unsigned unit)
{
    surface_state &surface = unit_cfg(unit)->surface;
    const u32 passes = surface.pass_count;
    if (passes > last_pass_counts[unit]) {
        _log_event(EVENT_SURFACE_PASS_COUNT, unit, passes);
        if (surface.days_without_pass.exchange(0) >= DAYS_PER_WARNING)
            UART_Print(0, "Logical drive U%02u has completed a surface analysis pass.\n", unit);
    } else {
        const u8 days = surface.days_without_pass == UINT8_MAX ? DAY_COUNT_AFTER_WRAP : surface.days_without_pass + 1;
        surface.days_without_pass = days;
        if (days % DAYS_PER_WARNING == 0)
            UART_Print(0, "Logical drive U%02u has not completed a Surface Analysis pass in %u days.\n", unit, days);
    }
    last_pass_counts[unit] = passes;
}

}  // namespace

void check_surface_analysis(u32 now, u32 idle_ticks)
{
    assert_in_task(TASK_BKGND);
    spin_down_idle_spares(now);

    const u32 delay = global_ris->ctlr.surface_delay;
    const u32 idle = idle_ticks / TICKS_PER_TENTH;
    const bool enabled = delay != DELAY_SCANS_OFF && !(IoPathVars.diags_options & DIAGS_NO_SURFACE_ANALYSIS) &&
                         !IoPathVars.abnormal_volume_state;
    const bool scan = enabled && time_to_scan(now, delay, idle);
    sa_safe_to_run = scan;
    surface_analysis_countdown_timer = enabled && !scan ? delay - idle : 0;
    if (scan && !IoPathVars.expand_needed) {
        surface_analysis(now);
        last_sa_time = OS_time_get();
    }
}

void surface_analysis(u32 now)
{
    assert_in_task(TASK_BKGND);
    start_another_scan(now);
    if (!any_volumes_being_scanned())
        return;

    sleep_while_every_scan_waits();
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (sa.unit[unit].scanning)
            iterate(unit);
    save_if_older_than(HOUR_TICKS);
}

void check_surface_analysis_pass_counts(u32 now)
{
    assert_in_task(TASK_BKGND);
    if (now - last_sa_pass_info_time <= DAY_TICKS)
        return;
    last_sa_pass_info_time = now;

    interrupts_off lock;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (can_be_scanned(unit_cfg(unit)))
            count_day(unit);
        else
            last_pass_counts[unit] = 0;
    }
}

void surface_restart()
{
    interrupts_off lock;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        forget_scan(unit);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        sa.drive_block[drive] = sa.drive_repaired[drive] = 0;
    sa.last_unit = 0;
    sa.pass_mode = SWEEP_NEW_VOLUMES;
    sa.memory_demand = sa.memory_shortfall = 0;
    sa.quick_start = 1;
    sa.last_complete_time = OS_time_get();
    sa_safe_to_run = 0;
}

void surface_refresh_unit(unsigned unit)
{
    if (unit >= MAX_UNITS)
        return;
    interrupts_off lock;
    if (global_ris)
        stop_scan(unit);
    forget_scan(unit);
}

void surface_reinitialize(logical_data *volume)
{
    volume->surface.control |= SURFACE_RESCAN_REQUESTED;
    volume->surface.flags &= ~SURFACE_INIT_COMPLETE;
    volume->surface.position = volume->offset_to_data;
}

void surface_notify_write_occurred()
{
    interrupts_off lock;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        logical_data *volume = unit_cfg(unit);
        if (volume->volume_state != VOL_FAILED && !(volume->surface.control & SURFACE_WRITES_REFUSED) &&
            volume->surface.wait_for_first_write.exchange(0))
            surface_refresh_unit(unit);
    }
}

void notify_new_dirt_cleared(unsigned unit, u64 block, u32 count)
{
    if (!is_volume_being_scanned(unit))
        return;
    scan_entry &scan = sa.unit[unit];
    if (block < scan.window_start + scan.window_blocks && scan.window_start < block + count)
        scan.new_dirt = 1;
}

void handle_completing_non_blocking_surface_io(unsigned unit)
{
    scan_entry &scan = sa.unit[unit];
    if (--scan.operations_left != 0)
        return;

    interrupts_off lock;
    if (!scan.retry_blocking && global_ris)
        advance(unit);
    if (!scan.scanning)
        scan.retry_blocking = 0;
    scan.in_flight = 0;
    --outstanding_non_blocking_ops;
    if (bkgnd_sleeping) {
        bkgnd_sleeping = false;
        wake_suspended_task(TASK_BKGND);
    }
}

void wait_for_surface_stop()
{
    assert_task_context();
    // Each operation ends with its drive requests, which have time-outs.
    interrupts_on unlocked;
    wait_without_limit([] { return outstanding_non_blocking_ops == 0; });
}

bool is_volume_being_scanned(unsigned unit)
{
    return unit < MAX_UNITS && sa.unit[unit].scanning;
}

unsigned count_volumes_being_scanned()
{
    return static_cast<unsigned>(
        std::count_if(sa.unit, sa.unit + MAX_UNITS, [](const scan_entry &scan) { return scan.scanning != 0; }));
}

unsigned count_volumes_being_initialized()
{
    unsigned count = 0;
    for (unsigned unit = 0; global_ris && unit < MAX_UNITS; unit++)
        count += sa.unit[unit].scanning && builds_redundancy(unit_cfg(unit));
    return count;
}

bool any_volumes_being_scanned()
{
    return count_volumes_being_scanned() != 0;
}

bool does_unit_need_scan(unsigned unit)
{
    if (!unit_in_use(unit))
        return false;
    const logical_data *volume = unit_cfg(unit);
    const surface_state &surface = volume->surface;
    const scan_entry &scan = sa.unit[unit];
    if (!can_be_scanned(volume) || (volume->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED) || scan.scanning ||
        surface.wait_for_first_write || (surface.control & SURFACE_NEVER_SCAN) || shares_drive_with_a_scan(unit))
        return false;

    const bool rescan_asked = (surface.flags & SURFACE_INCONSISTENT) && (surface.flags & SURFACE_RESCAN_INCONSISTENT) &&
                              !(surface.control & SURFACE_NO_REPAIR_ONCE_INITIALISED);
    if (builds_redundancy(volume) || rescan_asked)
        return true;
    if (!scan.selected)
        return sa.pass_mode != SWEEP_NEW_VOLUMES;
    if (OS_time_get() - scan.select_time < RESCAN_TICKS && (is_unit_ssd_only(unit) || !drives_give_cause(unit)))
        return false;
    return sa.pass_mode > SWEEP_ALL_ONCE;
}

u8 scan_percent_done(const logical_data *volume)
{
    const u64 done = volume->surface.position - volume->offset_to_data;
    return done < volume->blocks_per_drive ? static_cast<u8>(done * 100 / volume->blocks_per_drive) : 0;
}

void surface_scan_force_complete_for_logical(unsigned unit)
{
    interrupts_off lock;
    if (!unit_in_use(unit) || (unit_cfg(unit)->surface.flags & SURFACE_INIT_COMPLETE))
        return;
    unit_cfg(unit)->surface.flags |= SURFACE_INIT_COMPLETE;
    _log_event(EVENT_SURFACE_INIT_FORCED, unit);
    UART_Print(0, "Surface analysis INIT_COMPLETE bit has been FORCED, U%02u\n", unit);
}

void surface_force_scan_complete()
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        surface_scan_force_complete_for_logical(unit);
}

}  // namespace tarvo
