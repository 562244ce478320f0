// Rebuild: finds a drive that waits for its data, has the level write it range by range, and takes it into service. One
// rebuild runs at a time, in the background task; `rp` says where it stands.
//
// The drive being rebuilt (the target) gets the host's writes from the start, so what has been rebuilt stays current,
// and reads below `rp.large_current_block` may go to it. That holds only while it misses no write: can_go_on() is asked
// around every range, and once more under the global lock before the target becomes MEMBER_OK. The record on the drives
// never claims more than the target has on its medium, so its cache is flushed before the progress or the end is saved.
// A block whose source can't be read is marked bad on the target, and never left with whatever was there.
#include "firmware/bkgnd/rebuild/rebuild.h"

#include <algorithm>
#include <bit>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u8> rebuild_forced;

namespace {

constexpr u32 MAX_ITERATION_BLOCKS = 2048;
constexpr u32 STEP_TICKS = 2 * TICKS_PER_SECOND;
constexpr u32 LONGEST_STEP_TICKS = 2 * STEP_TICKS;
constexpr u32 PROGRESS_SAVE_TICKS = 10 * TICKS_PER_MINUTE;
constexpr u32 COPIES_BEFORE_COMPARING_AGAIN = 100;

u32 rebuild_units_remaining;  // in the present search
u32 cache_losses_at_start;    // of the target
u32 single_blocks_done;       // of the iteration at hand, if that goes block by block and somebody has interrupted it

rebuild_progress_record &saved_progress()
{
    return global_ris->array_config.rebuild_progress[0];
}

bool manual_mode()
{
    return IoPathVars.more_cfg_flags.has(MORE_CFG_MANUAL_REBUILD);
}

bool wants_rebuild(const logical_data *volume)
{
    return volume->volume_state == VOL_NEEDS_REBUILD || volume->volume_state == VOL_REBUILDING;
}

u64 end_of_data(const logical_data *volume)
{
    return volume->offset_to_data + volume->blocks_per_drive;
}

void move_to(u64 block)
{
    const u64 end = end_of_data(rp_logical);
    const bool fits = end <= UINT32_MAX;
    single_blocks_done = 0;
    rp.large_current_block = block;
    rp.big_blocks_left_to_rebuild = end - block;
    rp.current_block = static_cast<u32>(fits ? block : REBUILD_BLOCKS_TOO_LARGE);
    rp.blocks_left_to_rebuild = static_cast<u32>(fits ? end - block : REBUILD_BLOCKS_TOO_LARGE);
}

// While a member is copied its source serves the reads. So a write in a zone that the copy has skipped makes parity
// that fits the source and not the target, and the copy has to begin again.
bool parity_fits_source_alone()
{
    const logical_data *volume = rp_logical;
    return has_parity(volume) && rp.source_drive != REBUILD_NO_DRIVE &&
           (zones_skipped_by_rebuild & ~volume->no_write_yet_zones);
}

bool can_go_on()
{
    const logical_data *volume = rp_logical;
    const unsigned drive = rp.drive_rebuilding;
    return volume->volume_state == VOL_REBUILDING && !target_has_been_away && !parity_fits_source_alone() &&
           (rp.source_drive == REBUILD_NO_DRIVE || volume->drive_state[rp.source_drive] == MEMBER_OK) &&
           volume->drive_state[drive] == MEMBER_REBUILD && drive_params[drive].hot_plugs == rp.hot_plugs &&
           (!rp.spare_copy || spare_to_replaced_drive(volume, drive) == rp.replaced_drive);
}

background_result status_of_interruption()
{
    const bool lost = !drive_params[rp.drive_rebuilding].drive_present && rp_logical->volume_state == VOL_DEGRADED;
    const bool failed_to_flush = drive_cache_losses(rp.drive_rebuilding) != cache_losses_at_start;
    return lost || failed_to_flush ? BKGND_IO_WRITE_ERROR : BKGND_IO_IMPOSSIBLE;
}

// ---- Starting.

// The drive blocks of one iteration: as many whole strips as XRRAM and MAX_ITERATION_BLOCKS allow, or a power of two
// that divides the strip when even one is too large.
u32 choose_iteration_blocks(const logical_data *volume)
{
    const u32 largest = get_xrram_max_alloc_size_in_sectors();
    const u32 strip = volume->distribution_factor;
    const bool parity = has_parity(volume);
    const auto fits = [&](u32 blocks) {
        return blocks <= MAX_ITERATION_BLOCKS && volume->fault_tolerance_mode != FT_RAID6 &&
               (parity ? volume->primary_drive_count * blocks < largest : blocks <= largest);
    };

    u32 blocks = strip;
    while (fits(blocks + strip))
        blocks += strip;
    return blocks <= largest ? blocks : std::bit_floor(largest);
}

void note_start()
{
    rp.hot_plugs = drive_params[rp.drive_rebuilding].hot_plugs;
    rp.start_time = OS_time_get();
    target_has_been_away = false;
    cache_losses_at_start = drive_cache_losses(rp.drive_rebuilding);
}

void begin_at_first_block()
{
    assert_interrupts_off();
    logical_data *volume = rp_logical;
    if (rp.spare_copy) {
        const bool member_works = volume->drive_state[rp.replaced_drive] != MEMBER_FAILED;
        volume->spare_status |= SPARE_REBUILDING | bit_if(member_works, SPARE_PREDICTIVE_REBUILDING);
    }
    volume->unit_flags &= ~(UNIT_REBUILD_READ_ERROR | UNIT_REBUILD_WRITE_ERROR | UNIT_REBUILD_SKIPPED_ZONES);
    zones_skipped_by_rebuild = 0;

    note_start();
    move_to(volume->offset_to_data);
    rp.iteration_block_count = choose_iteration_blocks(volume);
    rp.compare_mode = BKGND_MODE_CHECK;
    rp.consistent_iterations = 0;
    saved_progress() = {};

    RPI_handle_OPO_rebuild_request(rp.drive_rebuilding);
    if (volume != unit_cfg(rp.unit))
        volume->set_volume_state(VOL_REBUILDING);
    change_volume_state(rp.unit, VOL_REBUILDING);
}

bool start_on_present_unit()
{
    {
        interrupts_off lock;
        logical_data *volume = rp_logical = get_logical_data(rp.unit);
        rp.drive_rebuilding = REBUILD_NO_DRIVE;
        const bool half_moved = IoPathVars.expand_running && xp.unit == rp.unit;
        if (half_moved || !wants_rebuild(volume) || volume->fault_tolerance_mode >= RAID_API_LEVELS ||
            (volume->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED))
            return false;
        raid_api[volume->fault_tolerance_mode].rebuild_init(volume);
        if (rp.drive_rebuilding == REBUILD_NO_DRIVE)
            return false;
        begin_at_first_block();
    }

    UART_Print(0, "Starting rebuild U%02u D%03u ibc=%u\n", rp.unit.get(), rp.drive_rebuilding.get(),
               rp.iteration_block_count);
    IoPathVars.background_unit = rp.unit.get();
    save_ris();
    IoPathVars.rebuild_running = 1;
    check_rebuild_qdepth();
    update_drive_leds(rp.drive_rebuilding);
    configure_drive_cache(rp.drive_rebuilding, nullptr);
    return true;
}

bool saved_rebuild_is_unfinished()
{
    const rebuild_progress_record &saved = saved_progress();
    return saved.big_blocks_left_to_rebuild != 0 && saved.unit < MAX_UNITS && wants_rebuild(unit_cfg(saved.unit));
}

// After a rebuild the search goes on at the same unit, which may have another drive waiting.
bool find_and_start()
{
    if (manual_mode() && !rebuild_forced && !saved_rebuild_is_unfinished())
        return false;
    if (rebuild_needed.exchange(0))
        rebuild_units_remaining = MAX_UNITS;

    for (; rebuild_units_remaining != 0; rebuild_units_remaining--) {
        if (start_on_present_unit())
            return true;
        rebuild_aborted_map = 0;
        rp.unit = (rp.unit + 1) % MAX_UNITS;
    }
    IoPathVars.background_unit = NO_BACKGROUND_UNIT;
    return false;
}

// `saved` was read from the drives and may be stale or damaged: its drives and its position must fit the volume as it
// is now.
bool can_resume(const rebuild_progress_record &saved)
{
    if (!saved_rebuild_is_unfinished() || expand_pending(saved.unit))
        return false;
    const logical_data *volume = unit_cfg(saved.unit);
    const bool drives_fit =
        saved.drive_rebuilding < MAX_DRIVES && drive_in_layout(volume, saved.drive_rebuilding) &&
        volume->drive_state[saved.drive_rebuilding] == MEMBER_REBUILD &&
        (saved.source_drive == REBUILD_NO_DRIVE ? has_parity(volume) : drive_in_layout(volume, saved.source_drive));
    return drives_fit && saved.big_blocks_left_to_rebuild <= volume->blocks_per_drive &&
           saved.large_current_block == end_of_data(volume) - saved.big_blocks_left_to_rebuild;
}

void resume(const rebuild_progress_record &saved)
{
    assert_interrupts_off();
    rp_logical = unit_cfg(saved.unit);
    rp.unit = saved.unit.get();
    rp.drive_rebuilding = saved.drive_rebuilding.get();
    rp.source_drive = saved.source_drive.get();
    rp.spare_copy = saved.spare_copy.get();
    rp.replaced_drive = saved.replaced_drive.get();
    rp.compare_mode = BKGND_MODE_CHECK;
    rp.iteration_block_count = choose_iteration_blocks(rp_logical);
    note_start();
    move_to(saved.large_current_block);

    // The record only says whether there were any, so it may have been each. A copy then begins again.
    zones_skipped_by_rebuild = rp_logical->unit_flags & UNIT_REBUILD_SKIPPED_ZONES ? ~u32{0} : 0;

    IoPathVars.rebuild_running = 1;
    IoPathVars.background_unit = rp.unit.get();
    rp_logical->set_volume_state(VOL_REBUILDING);
    update_drive_leds(rp.drive_rebuilding);
    UART_Print(0, "Resuming rebuild of U%02u D%03u, 0x%lX blocks remaining.\n", rp.unit.get(),
               rp.drive_rebuilding.get(), rp.big_blocks_left_to_rebuild.get());
}

// ---- One iteration.

struct volume_range {
    u64 first;
    u32 count;
};

// The whole stripe rows that the iteration touches.
volume_range rows_of_iteration()
{
    const logical_data *volume = rp_logical;
    const u32 rows = div_round_up(rp.iteration_block_count, u32{volume->distribution_factor});
    return {map_physical_block_to_stripe_logical_block(rp.large_current_block, volume),
            rows * group_count(volume) * volume->blocks_per_row};
}

// A spare may go on serving beside the working member that it is a copy of. Parity is then made to fit one of the two,
// so they must have the same everywhere.
u32 untouched_zones(const logical_data *volume)
{
    const drive_cfg_bits flags = global_ris->ctlr.drive_cfg_flags;
    const bool will_serve_beside_source = has_parity(volume) && rp.spare_copy && rp.source_drive != REBUILD_NO_DRIVE;
    if (will_serve_beside_source || (flags & DRIVE_CFG_NO_ZONE_SKIPPING) ||
        (volume->surface.control & SURFACE_NO_ZONE_SKIPPING) || volume->no_write_yet_zones == 0 ||
        volume->data_distribution_mode == DISTRIBUTION_DIRECT)
        return 0;
    return flags & DRIVE_CFG_SKIP_UNWRITTEN_ZONES ? volume->no_write_yet_zones : volume->no_access_yet_zones;
}

// Zones that the host has never used need no rebuild. False if the iteration's range is in use.
bool skip_untouched_zones()
{
    // A host write takes its zone out of the map under this lock, and then asks whether that was skipped, to know
    // whether old parity can be trusted. So either we see the zone in use and rebuild it, or the write computes its
    // parity afresh.
    interrupts_off lock;
    logical_data *volume = rp_logical;
    const u64 position = rp.large_current_block;
    const volume_range rows = rows_of_iteration();
    const u32 zones = map_lba_range_to_nwy_zones(volume, rows.first, rows.count);
    if (zones == 0 || (zones & ~untouched_zones(volume)))
        return false;
    volume->unit_flags |= UNIT_REBUILD_SKIPPED_ZONES;
    zones_skipped_by_rebuild |= zones;

    const u64 next_zone = map_nwy_zone_to_starting_lba(volume, static_cast<u8>(std::bit_width(zones)));
    const u64 block = map_stripe_logical_block_to_physical_block(next_zone, volume);
    const u64 on_grid = block - (block - volume->offset_to_data) % rp.iteration_block_count;
    move_to(std::min(std::max(on_grid, position + rp.iteration_block_count), end_of_data(volume)));
    return true;
}

background_result rebuild_blocks(u64 block, u32 count, u32 mode)
{
    const member_range range = {.unit = rp.unit,
                                .ld = rp_logical,
                                .target = rp.drive_rebuilding,
                                .block = block,
                                .count = count,
                                .source = rp.source_drive};
    const background_result status = raid_api[rp_logical->fault_tolerance_mode].rebuild_iteration(range, mode);
    rebuild_quiesce_allow();
    return status;
}

// The block's source can't be read. The block is marked bad on the target, so that a read fails instead of returning
// whatever the new drive happens to hold there.
background_result mark_block_lost(u64 block)
{
    const sector_buffer buffer = XRRAM_buffer(MARK_BAD_BUFFER_BLOCKS);
    logical_request *lreq = alloc_logical_request();
    const request_status status = mark_bad_permanently(rp.drive_rebuilding, block, 0, 0, lreq, buffer);
    free_logical_request(lreq);
    if (status_failed(status))
        return BKGND_IO_SOURCE_READ_ERROR;
    rp_logical->surface.flags |= SURFACE_UNREADABLE_BLOCKS | SURFACE_UNREADABLE_THIS_PASS;

    // No stripe lock was held while the block was marked. If the host wrote it in that time, the mark has destroyed
    // good data on the target, but the write has also made the source readable. So rebuild the block once more; another
    // read error only means that it is still lost.
    const background_result again = rebuild_blocks(block, 1, BKGND_MODE_GENERATE);
    return again == BKGND_IO_SOURCE_READ_ERROR ? BKGND_IO_OK : again;
}

// A source can take a minute to fail the read of one block, so whoever waits for the background task needn't wait for
// the end of the iteration.
background_result rebuild_block_by_block()
{
    const volume_range rows = rows_of_iteration();
    const u32 count = rp.iteration_block_count;
    background_result status = BKGND_IO_OK;
    bool lost_blocks = false;
    do {
        const u64 block = rp.large_current_block + single_blocks_done;
        status = rebuild_blocks(block, 1, BKGND_MODE_GENERATE);
        if (status == BKGND_IO_SOURCE_READ_ERROR && can_go_on()) {
            lost_blocks = true;
            status = mark_block_lost(block);
        }
    } while (status == BKGND_IO_OK && ++single_blocks_done < count && !background_task_is_awaited());
    if (lost_blocks)
        log_block_event(EVENT_REBUILD_UNREADABLE, rp.unit, rows.first, rows.count);

    single_blocks_done %= count;
    return status == BKGND_IO_OK ? BKGND_IO_OK : BKGND_IO_SOURCE_READ_ERROR;
}

// A target that was only unplugged for a while still holds most of its data, so the rebuild compares first
// (BKGND_MODE_CHECK) and saves the writes. After a difference it just writes, for COPIES_BEFORE_COMPARING_AGAIN
// iterations.
background_result rebuild_range()
{
    if (single_blocks_done != 0)
        return rebuild_block_by_block();
    if (!(rp_logical->surface.control & SURFACE_REBUILD_BY_COPY) && rp.copy_iterations >= COPIES_BEFORE_COMPARING_AGAIN)
        rp.compare_mode = BKGND_MODE_CHECK;

    background_result status = rebuild_blocks(rp.large_current_block, rp.iteration_block_count, rp.compare_mode);
    if (rp.compare_mode && (status & (BKGND_IO_TARGET_READ_ERROR | BKGND_IO_INCONSISTENT))) {
        rp.compare_mode = BKGND_MODE_GENERATE;
        rp.copy_iterations = 0;
        status = rebuild_blocks(rp.large_current_block, rp.iteration_block_count, rp.compare_mode);
    }

    if (!rp.compare_mode || status == BKGND_IO_SOURCE_READ_ERROR)
        rp.copy_iterations++;
    else if (status == BKGND_IO_OK)
        rp.consistent_iterations++;
    return status == BKGND_IO_SOURCE_READ_ERROR ? rebuild_block_by_block() : status;
}

background_result advance()
{
    if (!can_go_on())
        return BKGND_IO_IMPOSSIBLE;
    rp.iteration_block_count = static_cast<u32>(std::min<u64>(rp.iteration_block_count, rp.big_blocks_left_to_rebuild));

    if (!skip_untouched_zones()) {
        const background_result status = rebuild_range();
        if (status != BKGND_IO_OK || single_blocks_done != 0)
            return status;
        if (!can_go_on())
            return BKGND_IO_IMPOSSIBLE;
        move_to(rp.large_current_block + rp.iteration_block_count);
    }
    rebuild_quiesce_count_blocks(rp.iteration_block_count);
    return BKGND_IO_OK;
}

// Saves the position, from which a restart resumes. Not so for a target with its write cache on, unless
// DRIVE_CFG_HONOUR_FUA is set: a loss of power could take host writes below the position with it, so an empty record is
// saved and the rebuild would start over.
void save_progress_now_and_then()
{
    const u32 last_save = last_save_ris_time;
    if (last_save != 0 && OS_time_get() - last_save <= PROGRESS_SAVE_TICKS)
        return;

    const unsigned drive = rp.drive_rebuilding;
    bool resumable =
        !drive_params[drive].write_cache_is_enabled || (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_HONOUR_FUA);
    const u64 left = rp.big_blocks_left_to_rebuild;
    const u32 permille = static_cast<u32>(1000 - left * 1000 / rp_logical->blocks_per_drive);
    UART_Print(0, "Rebuild progress U%02u D%03u: 0x%lX blocks remaining, %u.%1u%% complete (will %s if reset)\n",
               rp.unit.get(), drive, left, permille / 10, permille % 10, resumable ? "continue" : "START OVER");
    resumable &= !status_failed(synchronize_drive_cache(drive, 0, 0));
    {
        interrupts_off lock;
        saved_progress() = resumable && can_go_on() ? rp : rebuild_progress_record{};
    }
    save_ris();
}

// ---- Ending. conclude() calls one of the next three with the global lock held. Logging an event can release the lock,
// so states may have changed after one.

// The drive has been computed from all others in every row, so nothing is left for a scan that was to build the parity.
bool parity_fits_everywhere(const logical_data *volume)
{
    return has_parity(volume) && volume->num_parity_groups == 1 && rp.source_drive == REBUILD_NO_DRIVE;
}

void take_drive_into_service()
{
    logical_data *volume = rp_logical;
    const unsigned drive = rp.drive_rebuilding;
    if (volume->unit_flags & UNIT_REBUILD_SKIPPED_ZONES)
        surface_reinitialize(volume);
    else if (parity_fits_everywhere(volume))
        volume->surface.control &= ~SURFACE_RESCAN_REQUESTED;

    // The layout that the unit is queued for holds nothing yet, so there is nothing to rebuild in it. Its parity has
    // counted as initialised since the member was lost, and no rebuild has made that true.
    volume->set_member_state(drive, MEMBER_OK);
    sldd[rp.unit].catching_up &= ~drive_bit(drive);
    if (volume != unit_cfg(rp.unit) && (member_mask(unit_cfg(rp.unit)) & drive_bit(drive))) {
        unit_cfg(rp.unit)->set_member_state(drive, MEMBER_OK);
        surface_reinitialize(unit_cfg(rp.unit));
    }
    update_logical_unit_state(rp.unit);
    mp_add(drive, MP_REBUILDS, 1);

    if ((global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_PREDICTIVE_SPARES) &&
        drive_params[drive].predictive_failure_logged && !rp.spare_copy && volume->spare_map[drive] == drive)
        activate_spare_needed(rp.unit);
}

void give_up_on_read_error()
{
    logical_data *volume = rp_logical;
    volume->unit_flags |= UNIT_REBUILD_READ_ERROR;
    if (volume != unit_cfg(rp.unit))
        volume->set_volume_state(VOL_NEEDS_REBUILD);
    change_volume_state(rp.unit, VOL_NEEDS_REBUILD);
    update_logical_unit_state(rp.unit);
    _log_event(EVENT_REBUILD_READ_ERROR, rp.unit, rp.drive_rebuilding, rp.read_error);
    rebuild_aborted_map |= 1u << rp.drive_rebuilding;
}

void give_up_on_write_error()
{
    const unsigned drive = rp.drive_rebuilding;
    rp_logical->unit_flags |= UNIT_REBUILD_WRITE_ERROR;
    mp_add(drive, MP_REBUILD_WRITE_ERRORS, 1);
    _log_event(EVENT_REBUILD_WRITE_ERROR, rp.unit, drive, drive);
    if (drive_params[drive].drive_present)
        fail_drive(drive, nullptr, FAIL_REBUILD_WRITE);
}

// Returns the status that the rebuild really ends with. It differs from `status` when the target or its source was lost
// after the last iteration.
background_result conclude(background_result status)
{
    interrupts_off lock;
    if (status == BKGND_IO_IMPOSSIBLE || !can_go_on())
        status = status_of_interruption();
    UART_Print(0, "Ending rebuild U%02u D%03u status=0x%X\n", rp.unit.get(), rp.drive_rebuilding.get(), status);

    IoPathVars.rebuild_running = 0;
    if (manual_mode())
        rebuild_forced = 0;
    saved_progress() = {};
    rp_logical->spare_status &= ~(SPARE_REBUILDING | SPARE_PREDICTIVE_REBUILDING);

    if (status == BKGND_IO_OK)
        take_drive_into_service();
    else if (status == BKGND_IO_SOURCE_READ_ERROR)
        give_up_on_read_error();
    else if (status == BKGND_IO_WRITE_ERROR)
        give_up_on_write_error();
    else if (status == BKGND_IO_IMPOSSIBLE)
        update_logical_unit_state(rp.unit);
    else
        LOCKUP(LU_REQ_INVALID_REBUILD_STATE, status, nullptr);

    // In manual mode the volume's next drive waits for another bmic_start_rebuild(). That command acts only if
    // `rebuild_needed` is set, which end_rebuild() does for volumes in VOL_NEEDS_REBUILD.
    if (manual_mode() && rp_logical->volume_state == VOL_REBUILDING)
        rp_logical->set_volume_state(VOL_NEEDS_REBUILD);
    return status;
}

// The spare has its copy, so the member that predicted its failure can go.
void retire_replaced_member()
{
    const unsigned member = rp.replaced_drive;
    if (rp_logical->drive_state[member] == MEMBER_FAILED || !can_mark_drive_failed(member))
        return;
    save_performance_data(member);
    if (can_mark_drive_failed(member))
        fail_drive(member, nullptr, FAIL_PREDICTED);
}

bool any_unit_needs_rebuild()
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (unit_cfg(unit)->volume_state == VOL_NEEDS_REBUILD)
            return true;
    return false;
}

void end_rebuild(background_result status)
{
    const unsigned drive = rp.drive_rebuilding;
    rp.big_blocks_left_to_rebuild = 0;
    rp.blocks_left_to_rebuild = 0;

    // The record must not call the drive good while its data is only in its cache.
    if (status == BKGND_IO_OK && status_failed(synchronize_drive_cache(drive, 0, 0)))
        status = BKGND_IO_WRITE_ERROR;
    configure_drive_cache(drive, nullptr);

    if (conclude(status) == BKGND_IO_OK && rp.spare_copy)
        retire_replaced_member();

    rp.drive_rebuilding = REBUILD_NO_DRIVE;
    check_rebuild_qdepth();
    save_ris();
    update_drive_leds(ALL_DRIVE_LEDS);
    if (manual_mode())
        rebuild_needed = any_unit_needs_rebuild();
}

bool has_member_to_rebuild(const logical_data *volume)
{
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++)
        if (volume->drive_state[volume->drive_map[slot]] == MEMBER_REBUILD)
            return true;
    return false;
}

}  // namespace

void rebuild_restart()
{
    assert_in_task(TASK_BKGND);
    interrupts_off lock;
    rebuild_units_remaining = 0;
    if (!global_ris)
        return;

    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        logical_data *volume = unit_cfg(unit);
        if (volume->volume_state == VOL_REBUILDING)
            volume->set_volume_state(VOL_NEEDS_REBUILD);
        else if (volume->volume_state == VOL_OK && has_member_to_rebuild(volume))
            change_volume_state(unit, VOL_NEEDS_REBUILD);
        if (volume->volume_state == VOL_NEEDS_REBUILD)
            rebuild_needed = 1;
    }

    // Saved progress that isn't resumed now is dropped: the volume goes on changing, and a later start must not trust
    // it.
    if (can_resume(saved_progress()))
        resume(saved_progress());
    else
        saved_progress() = {};
}

void rebuild()
{
    assert_in_task(TASK_BKGND);
    if (!global_ris || (!IoPathVars.rebuild_running && !find_and_start()))
        return;

    // Units may have been renumbered since the last step.
    rp_logical = get_logical_data(rp.unit);
    IoPathVars.background_unit = rp.unit.get();

    // While the host's I/O is held back the rebuild makes the most of it. But there is such a window every second, and
    // a slow drive could meet one at each end of a request, while everything else in this task waits.
    const u32 start = OS_time_get();
    u32 elapsed;
    do {
        const background_result status = advance();
        if (status != BKGND_IO_OK || rp.big_blocks_left_to_rebuild == 0) {
            end_rebuild(status);
            return;
        }
        elapsed = OS_time_get() - start;
    } while (single_blocks_done == 0 && ((elapsed <= STEP_TICKS && !led_update_needed) ||
                                         (elapsed <= LONGEST_STEP_TICKS && rebuild_quiesce_window_open())));
    save_progress_now_and_then();
}

void rebuild_forget_progress(unsigned drive, const logical_data *volume)
{
    assert_interrupts_off();
    if (rp.drive_rebuilding == drive && (!volume || volume == rp_logical))
        target_has_been_away = true;

    rebuild_progress_record &saved = saved_progress();
    if (saved.drive_rebuilding == drive && (!volume || volume == get_logical_data(saved.unit)))
        saved = {};
}

bool rebuild_iteration_needed(u32 idle_ticks)
{
    if (IoPathVars.rebuild_running)
        return idle_ticks != 0 || logical_io_count() == 0 || global_ris->ctlr.rebuild_priority != 0;
    if (!rebuild_needed && rebuild_units_remaining == 0)
        return false;
    return !manual_mode() || rebuild_forced;
}

bool rebuild_fua_check(unsigned unit, u64 block, u32 count)
{
    interrupts_off lock;
    return global_ris && rp.unit == unit && saved_progress().unit == unit &&
           block + count < saved_progress().large_current_block;
}

unsigned rebuild_get_unit_progress(unsigned unit)
{
    interrupts_off lock;
    if (!unit_in_use(unit) || rp.unit != unit)
        return 0;
    const rebuild_progress_record &progress = IoPathVars.rebuild_running ? rp : saved_progress();
    const u64 left = progress.big_blocks_left_to_rebuild;
    if (progress.unit != unit || (left == 0 && !IoPathVars.rebuild_running))
        return 0;
    return static_cast<unsigned>(100 - left * 100 / get_logical_data(unit)->blocks_per_drive);
}

void rebuild_start_for_host()
{
    if (!manual_mode())
        rebuild_needed = 1;
    else if (rebuild_needed)
        rebuild_forced = 1;
}

}  // namespace tarvo
