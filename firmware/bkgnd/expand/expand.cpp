// The life of an expansion: queued, started, moved by chunk.cpp, ended.
//
// The record on the drives says whether a move is in progress, and the checkpoint in backed memory how far it has come.
// The checkpoint is there for longer at both ends: it is written before the record that says "in progress", and given
// up only after the record without the queue entry is on the drives. While either of those saves runs, the volume's
// requests are held, so that none is answered on the strength of a record that a loss of power could take back.
#include "firmware/bkgnd/expand/expand.h"

#include <algorithm>

#include "firmware/bkgnd/expand/checkpoint.h"
#include "firmware/bkgnd/expand/chunk.h"
#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/bkgnd/expand/memory_repair.h"
#include "firmware/bkgnd/expand/readiness.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/tables.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/abilities.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

ris_expand_queue &the_queue()
{
    return global_ris->array_config.expand_stuff;
}

bool has_failed(unsigned unit)
{
    return unit_cfg(unit)->volume_state == VOL_FAILED || unit_old_cfg(unit)->volume_state == VOL_FAILED;
}

bool waits_for_its_drives(unsigned unit)
{
    interrupts_off lock;
    return is_dormant(unit);
}

// While a unit is being moved its drives' caches are off: a chunk's source is overwritten as soon as it counts as
// moved.
void apply_drive_cache_rules()
{
    interrupts_on unlocked;
    for (unsigned drive : bits_in(drives_where(drive_is_in_expanding_unit)))
        (void)synchronize_drive_cache(drive, 0, 0);  // what the host wants kept, it has flushed itself
    configure_drive_cache(ANY_DRIVE, nullptr);
}

// ---- Ending. The global lock is held, and given up on the way.

void remove_from_queue(unsigned unit)
{
    ris_expand_queue &queue = the_queue();
    if (queue.queue[0] == unit)
        queue.in_progress = 0;

    u8 kept = 0;
    for (unsigned place = 0; place < queue.count; place++)
        if (queue.queue[place] != unit)
            queue.queue[kept++] = queue.queue[place].get();
    queue.count = kept;
}

void open_volumes_that_waited_for_space()
{
    for (unsigned unit : units_in_use()) {
        const volume_state_code state = unit_cfg(unit)->volume_state;
        if ((state != VOL_NOT_AVAILABLE && state != VOL_RPI_PENDING) || overlaps_expanding_volumes(unit))
            continue;
        change_volume_state(unit, VOL_NOT_AVAILABLE);
        update_logical_unit_state(unit);
        if (state == VOL_RPI_PENDING)
            RPI_handle_unit_request();
    }
}

void report_end(unsigned unit, expand_end reason)
{
    if (reason == EXPAND_COMPLETED)
        log_zhl_event(ZHL_TRANSFORMATION, ZHL_INFORMATION, "%s ended on U%02u", "Transformation", unit);
    else
        log_zhl_event(ZHL_TRANSFORMATION, ZHL_CRITICAL, "%s failed on U%02u, reason=%u", "Transformation", unit,
                      reason);
}

// From here on the unit is what its `cfg` says.
void leave_queue(unsigned unit, expand_end reason)
{
    assert_interrupts_off();
    const bool was_head = the_queue().queue[0] == unit;
    const bool was_running = was_head && IoPathVars.expand_running;
    unit_entry(unit)->expand.abort_reason = reason;
    remove_from_queue(unit);
    update_configured_drive_count();
    update_dev_tbl_in_ris(ANY_DRIVE);
    update_unit_to_array();

    log_volume_state_change(unit, was_running ? VOL_EXPANDING : VOL_NEEDS_EXPAND, unit_cfg(unit)->volume_state);
    open_volumes_that_waited_for_space();
    save_ris_and_wait();

    if (was_running) {
        IoPathVars.expand_running = 0;
        IoPathVars.background_unit = NO_BACKGROUND_UNIT;
        (void)expand_checkpoint();  // one that stays behind fits no record any more
        apply_drive_cache_rules();
    }
    if (was_head)
        report_end(unit, reason);
    release_requests();
    expand_update_status();
    update_volume_raid_offload(ANY_UNIT);

    interrupts_on unlocked;
    update_drive_leds(ALL_DRIVE_LEDS);
}

// The bit keeps the volume failed, whatever its drives do, until the host overrules it.
void fail_for_good(unsigned unit, expand_end reason)
{
    the_queue().failed_expand_volume_map.add(unit);
    unit_entry(unit)->expand.abort_reason = reason;
    change_volume_state(unit, VOL_FAILED);
    leave_queue(unit, reason);
}

// Rebuilds and surface scans have waited for the queue.
void resume_other_work(unsigned unit)
{
    activate_spare_needed(unit);
    offer_free_spares();
    rebuild_needed = true;
    surface_restart();
}

void complete(unsigned unit)
{
    logical_data *layout = unit_cfg(unit);
    const bool grew = layout->blocks_on_volume > xp.total_blocks;
    if (grew)
        clear_end_of_grown_volume();

    interrupts_off lock;
    hold_requests(unit);
    if (!grew && !(layout->unit_flags & UNIT_EXPAND_SKIPPED_ZONES) &&
        expand_check_restriping_required(*unit_old_cfg(unit), *layout))
        layout->surface.flags |= SURFACE_INIT_COMPLETE;
    update_logical_unit_state(unit);
    leave_queue(unit, EXPAND_COMPLETED);
}

bool old_space_is_free(unsigned unit)
{
    const logical_data *before = unit_old_cfg(unit);
    const u32 drives = drives_where([before](unsigned drive) { return drive_in_layout(before, drive); });
    for (unsigned other : units_in_use())
        if (other != unit && (overlapping_volumes(other, drives, before->offset_to_data, before->blocks_per_drive) ||
                              (unit_cfg(other)->spare_assignment_map.mask() & member_mask(before)) ||
                              (member_mask(unit_cfg(other)) & before->spare_assignment_map.mask())))
            return false;
    return true;
}

// A drive was lost before anything had been moved, so the volume goes back to its old layout. The cache is off: its
// requests can't be held.
void call_off(unsigned unit)
{
    interrupts_off lock;
    hold_requests(unit);
    const volume_past past = past_of(*unit_cfg(unit));
    copy_shared(unit_cfg(unit), unit_old_cfg(unit));
    set_past(unit_cfg(unit), past);  // the volume has been in use since its old layout was set aside
    set_media_exchanged(unit,
                        unit_cfg(unit)->volume_state == VOL_FAILED && unit_cfg(unit)->replaced_marked_ok_map.any());
    if (global_ris->ctlr.lost_cache_volume_map.has(unit))
        unit_cfg(unit)->set_volume_state(VOL_FAILED);
    leave_queue(unit, EXPAND_UNIT_FAILED);
    rebuild_cache_tables();
}

// ---- Starting.

void plan_chunks(unsigned unit)
{
    const logical_data &from = *unit_old_cfg(unit);
    const logical_data &to = *unit_cfg(unit);
    const u32 whole = expand_iteration_block_count(from, to);
    const u64 total = std::min(from.blocks_on_volume, to.blocks_on_volume);

    xp.unit = static_cast<u8>(unit);
    xp.upward = unit_entry(unit)->expand.upward || total <= whole;
    xp.iteration_block_count = whole;
    xp.total_blocks = total;
    xp.blocks_left_to_expand = expand_check_restriping_required(from, to) ? total : 0;
    xp.buffer_base = 0;

    // Downward, the partial chunk at the top comes first.
    xp.first_chunk_start = xp.current = xp.upward ? 0 : (total - 1) / whole * whole;
    xp.chunk_size = static_cast<u32>(std::min<u64>(whole, total - xp.current));
    xp.end = xp.current + xp.chunk_size - 1;
    xp.chunk_phase = CHUNK_TO_READ;
    forget_read_blocks();
}

// A drive that has left has an older record from then on. No save is running when this returns.
void save_until_settled()
{
    assert_interrupts_off();
    do
        save_ris_and_wait();
    while (save_ris_busy && !threads_should_stop);
}

void start(unsigned unit)
{
    interrupts_off lock;
    hold_requests(unit);
    save_until_settled();
    plan_chunks(unit);
    if (xp.blocks_left_to_expand == 0)
        expand_update_nwy_zones(unit_cfg(unit), *unit_old_cfg(unit));
    unit_cfg(unit)->unit_flags &= ~UNIT_EXPAND_SKIPPED_ZONES;

    // A checkpoint that fails has latched the memory's error, which keeps the unit waiting in the queue.
    IoPathVars.expand_running = 1;
    if (expand_checkpoint()) {
        IoPathVars.background_unit = unit;
        apply_drive_cache_rules();
        the_queue().in_progress = 1;
        log_volume_state_change(unit, VOL_NEEDS_EXPAND, VOL_EXPANDING);
        save_ris_and_wait();
        (void)expand_checkpoint();  // names that save; as in resume()
        print_ris(unit);
    } else {
        IoPathVars.expand_running = 0;
    }
    release_requests();

    interrupts_on unlocked;
    update_drive_leds(ALL_DRIVE_LEDS);
}

// The unit goes back to waiting in the queue.
void take_start_back(unsigned unit)
{
    interrupts_off lock;
    hold_requests(unit);
    the_queue().in_progress = 0;
    save_ris_and_wait();
    IoPathVars.expand_running = 0;
    IoPathVars.background_unit = NO_BACKGROUND_UNIT;
    (void)expand_checkpoint();  // as in leave_queue()
    apply_drive_cache_rules();
    release_requests();
    expand_update_status();
}

// Until the first chunk is written the old layout has everything, and no failure needs to cost the data.
void give_up(unsigned unit)
{
    const bool nothing_moved = xp.blocks_left_to_expand == xp.total_blocks && xp.chunk_phase == CHUNK_TO_READ;
    if (nothing_moved && old_space_is_free(unit))
        return call_off(unit);
    if (nothing_moved && has_failed(unit))
        return take_start_back(unit);

    interrupts_off lock;
    fail_for_good(unit, EXPAND_UNIT_FAILED);
}

bool try_to_start()
{
    expand_update_status();
    const unsigned unit = the_queue().queue[0];
    const bool queued = expand_pending(ANY_UNIT) && unit_in_use(unit) && !waits_for_its_drives(unit);

    // Where another volume has been promised the old space, the unit stays queued until its drives are accepted.
    if (queued && has_failed(unit) && old_space_is_free(unit)) {
        if (!turn_cache_off())
            return false;
        call_off(unit);
        resume_other_work(unit);
        return true;
    }
    if (!queued || has_failed(unit) || expand_disable_code.get() || !can_expand(unit)) {
        expand_deallocate_ram();
        return false;
    }
    if (!borrow_buffer())
        return false;
    start(unit);
    return true;
}

// The checkpoint has passed its sum, but another firmware or another module may have left it.
bool checkpoint_fits(unsigned unit)
{
    const logical_data &from = *unit_old_cfg(unit);
    const logical_data &to = *unit_cfg(unit);
    return expand_progress_fits_record() && xp.buffer_base == 0 && xp.buffer == cache_offset_to_data &&
           xp.iteration_block_count == expand_iteration_block_count(from, to) && chunk_fits_buffer(from, to) &&
           xp.total_blocks == std::min(from.blocks_on_volume, to.blocks_on_volume) &&
           xp.chunk_size <= xp.iteration_block_count && xp.chunk_phase <= CHUNK_WRITTEN &&
           xp.current + xp.chunk_size <= xp.total_blocks;
}

void resume(unsigned unit)
{
    xp.unit = static_cast<u8>(unit);
    IoPathVars.expand_running = 1;
    IoPathVars.background_unit = unit;

    // The load has judged the unit by both its layouts. When there is nothing left in the old one, its drives don't
    // matter any more, and the new one may turn out to have lost a member.
    if (!lies_in_old_layout(unit)) {
        unit_old_cfg(unit)->set_volume_state(VOL_OK);
        update_logical_unit_state(unit);
        require_save_before_writes(unit);
    }

    read_damaged_chunk_again();

    // An error in the memory shows again at the first chunk, and ends the move then.
    (void)write_config_signature();
    (void)expand_checkpoint();
    apply_drive_cache_rules();
}

// Memory that is kept for other drives stays as it is, checkpoint and all.
void drop_checkpoint()
{
    if (cache.preserved == preserved_data::kept) {
        cache_ram_allocated_for_expand = false;
        cache.bkgnd_using_cache_ram = false;
        xp = {};
    } else if (xp.running && global_ris) {
        (void)write_config_signature();
        (void)expand_checkpoint();  // as in resume()
    }
}

}  // namespace

void expand_queue(unsigned unit, move_direction direction, u32 value)
{
    assert_interrupts_off();
    ris_expand_queue &queue = the_queue();
    unit_entry(unit)->expand = {.upward = direction == move_direction::upward, .value = value};
    queue.queue[queue.count] = static_cast<u8>(unit);
    queue.count++;
    expand_update_status();
    log_volume_state_change(unit, unit_cfg(unit)->volume_state, VOL_NEEDS_EXPAND);
}

bool expansion_is_under_way()
{
    return IoPathVars.expand_running && !waits_for_its_drives(xp.unit);
}

bool expand()
{
    assert_in_task(TASK_BKGND);
    if (!IoPathVars.expand_running)
        return try_to_start();

    const unsigned unit = xp.unit;
    if (waits_for_its_drives(unit))
        return false;
    IoPathVars.background_unit = unit;  // a rebuild may have run while the move waited

    if (has_failed(unit) || (xp.blocks_left_to_expand != 0 && !move_next_chunk())) {
        give_up(unit);
    } else if (xp.blocks_left_to_expand == 0) {
        complete(unit);
    }

    if (!IoPathVars.expand_running) {
        resume_other_work(unit);
        if (!expand_pending(ANY_UNIT))
            expand_deallocate_ram();
    }
    return true;
}

void expand_abort(unsigned unit, expand_end reason)
{
    interrupts_off lock;
    if (expand_pending(unit))
        fail_for_good(unit, reason);
}

void restart_expand()
{
    assert_in_task(TASK_PARSE);
    interrupts_off lock;
    const bool in_progress = expand_pending(ANY_UNIT) && the_queue().in_progress;
    const unsigned unit = in_progress ? the_queue().queue[0].get() : ANY_UNIT;
    if (in_progress && cache.preserved != preserved_data::kept && checkpoint_fits(unit)) {
        resume(unit);
    } else {
        // Without any module the unit lies dormant: its own may have everything.
        if (in_progress && cache_board_present())
            fail_for_good(unit, EXPAND_PROGRESS_LOST);
        drop_checkpoint();
    }
    expand_update_status();
}

}  // namespace tarvo
