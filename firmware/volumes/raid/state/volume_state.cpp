// A volume's state follows from those of its members. The level's `unit_state` decides the core of it; here are the
// rules that are the same for every level.
//
// While a volume takes I/O, whoever changes a member's state calls update_logical_unit_state() right after it, for the
// reason that fail_in_record() gives. A drive that misses writes is not left MEMBER_OK: a spare that stops standing in
// is MEMBER_REBUILD again, and the host's writes wait until the record says so on the drives. Working drives don't make
// lost data good: a volume whose lost members have been replaced stays VOL_FAILED until the host accepts the loss.
// Saving the record is left to the caller.
#include "firmware/volumes/raid/state/volume_state.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/records/volumes/unit_attention.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

drive_status_code drive_status_of(unsigned drive)
{
    if (!is_at_hand(drive))
        return DRIVE_STATUS_MISSING;

    unsigned units = 0, failed_in = 0;
    bool replaced = false, wrong = false;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (!drive_in_unit(drive, unit))
            continue;
        const member_state_code state = unit_cfg(unit)->drive_state[drive];
        units++;
        failed_in += state == MEMBER_FAILED;
        replaced |= state == MEMBER_REBUILD;
        wrong |= state == MEMBER_WRONG;
    }
    if (units != 0 && failed_in == units)
        return DRIVE_STATUS_MISSING;
    return replaced ? DRIVE_STATUS_REPLACED : wrong ? DRIVE_STATUS_WRONG : DRIVE_STATUS_NORMAL;
}

bool is_being_spared_out(unsigned member)
{
    return (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_PREDICTIVE_SPARES) &&
           drive_params[member].predictive_failure_logged;
}

// Ends a spare's standing in for `member`. From here on the spare misses the volume's writes, so what it holds is
// worthless, and the record on the drives must say so before another write is acknowledged.
void release_substitute(unsigned unit, logical_data *volume, unsigned member)
{
    const unsigned spare = volume->spare_map[member];
    sldd[unit].catching_up &= ~drive_bit(spare);
    map_spare_drive(volume, member, member);
    if (volume->drive_state[spare] != MEMBER_FAILED)
        volume->set_member_state(spare, MEMBER_REBUILD);
    rebuild_forget_progress(spare, volume);
    require_save_before_writes(unit);

    RPI_remove_drive(spare);
    for (unsigned each = 0; each < MAX_UNITS; each++)
        activate_spare_needed(each);
}

// A member has failed, and there is no spare left for it.
bool is_starved(const logical_data *volume)
{
    if (volume->spare_status & SPARE_AVAILABLE)
        return false;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++)
        if (is_failed_without_substitute(volume, volume->drive_map[slot]))
            return true;
    return false;
}

// A failed volume gives up its spares, unless it may yet come back with what they hold.
bool has_given_up(unsigned unit, const logical_data *volume)
{
    return volume->volume_state == VOL_FAILED && !is_dormant(unit) &&
           !(volume->unit_flags & UNIT_FAILED_BY_REPLACEMENT) &&
           !can_be_served_from(*volume, drives_with_data(volume) | drives_holding_latest(unit));
}

bool substitute_can_go(unsigned unit, const logical_data *volume, unsigned member, bool starved)
{
    if (drives_holding_latest(unit) & drive_bit(volume->spare_map[member]))
        return false;

    const member_state_code member_state = volume->drive_state[member];
    const member_state_code spare_state = volume->drive_state[volume->spare_map[member]];
    if (spare_state == MEMBER_FAILED)
        return true;

    if (member_state == MEMBER_OK) {
        const bool roaming = volume->more_unit_flags.has(UNIT_ROAMING_SPARES);
        return starved || (spare_state == MEMBER_OK && (roaming || !is_being_spared_out(member)));
    }

    // Of two drives that both need a rebuild, the member gets it.
    return member_state == MEMBER_REBUILD && spare_state != MEMBER_OK && !is_being_spared_out(member);
}

void review_substitutes(unsigned unit, logical_data *volume)
{
    const bool starved = is_starved(volume);
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        if (volume->spare_map[member] == member)
            continue;

        if (has_given_up(unit, volume) || substitute_can_go(unit, volume, member, starved))
            release_substitute(unit, volume, member);
        else if (!(volume->more_unit_flags & UNIT_ROAMING_SPARES) && volume->drive_state[member] == MEMBER_REBUILD &&
                 is_being_spared_out(member) && can_mark_drive_failed(member))
            fail_drive(member, nullptr, FAIL_PREDICTED);
    }
}

void review_drive(logical_data *volume, unsigned drive)
{
    if (volume->drive_state[drive] == MEMBER_OK)
        return;
    volume->replaced_marked_ok_map.remove(drive);
    if (volume->drive_state[drive] == MEMBER_WRONG)
        volume->set_member_state(drive, MEMBER_REBUILD);
}

void review_members(logical_data *volume)
{
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        if (!drive_params[member].drive_present)
            volume->set_member_state(member, MEMBER_FAILED);
        review_drive(volume, member);

        const member_state_code state = volume->drive_state[member];
        if (state == MEMBER_FAILED || (state == MEMBER_OK && drive_params[member].predictive_failure_logged))
            review_drive(volume, volume->spare_map[member]);
    }
}

// `state` is what the members alone would say. An erase, a parity initialisation or a rebuild that is under way keeps
// its own state instead, unless the volume has failed.
volume_state_code with_running_work(unsigned unit, const logical_data *volume, volume_state_code state)
{
    const volume_state_code before = volume->volume_state;
    if (state == VOL_FAILED)
        return state;
    if ((before == VOL_ERASING && erase_pending(unit)) || before == VOL_RPI_ONGOING || before == VOL_RPI_PENDING)
        return before;

    if (state == VOL_NEEDS_PS_REBUILD)
        return before == VOL_REBUILDING ? VOL_REBUILDING : VOL_NEEDS_REBUILD;

    // VOL_NEEDS_REBUILD means that a member's data is missing. If the running rebuild only copies a member that still
    // works, it must give way: leaving VOL_REBUILDING ends it.
    if (state == VOL_NEEDS_REBUILD && before == VOL_REBUILDING) {
        const bool copying_live_member = rp.spare_copy && volume->drive_state[rp.replaced_drive] != MEMBER_FAILED;
        return copying_live_member ? VOL_NEEDS_REBUILD : VOL_REBUILDING;
    }
    return state;
}

volume_state_code state_from_members(unsigned unit, logical_data *volume, bool *accepted)
{
    review_substitutes(unit, volume);
    review_members(volume);

    *accepted = false;
    volume_state_code state = volume->volume_state;
    if (volume->fault_tolerance_mode < RAID_API_LEVELS)
        state = raid_api[volume->fault_tolerance_mode].unit_state(volume, accepted);
    return with_running_work(unit, volume, state);
}

void give_up_substitutes(unsigned unit, logical_data *volume)
{
    volume->surface.flags &= ~SURFACE_RPI_REQUESTED;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        RPI_remove_drive(member);
        if (volume->spare_map[member] != member)
            release_substitute(unit, volume, member);
    }
}

void update_old_layout(unsigned unit)
{
    logical_data *volume = unit_old_cfg(unit);
    bool accepted;
    const volume_state_code state = state_from_members(unit, volume, &accepted);

    // A blank disk is MEMBER_OK from the moment that it is taken in: afterwards only the map tells it from a good one.
    const bool holds_blank = accepted || (volume->volume_state == VOL_FAILED && volume->replaced_marked_ok_map.any());
    const bool is_closed = (latch_failed_drives && holds_blank) || lacks_progress(unit);
    volume->set_volume_state(is_closed ? VOL_FAILED : state);
    if (latch_failed_drives && accepted)
        set_media_exchanged(unit, true);
    if (has_given_up(unit, volume))
        give_up_substitutes(unit, volume);
}

bool media_can_be_accepted(const logical_data *volume)
{
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        const drive_parms &parms = drive_params[member];
        if (parms.drive_present && (parms.offline || volume->drive_state[member] == MEMBER_FAILED))
            return false;
    }
    return !(volume->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED);
}

bool has_no_medium(volume_state_code state)
{
    return state == VOL_WRONG_REPLACE || state == VOL_EJECTED || state == VOL_NOT_AVAILABLE || state == VOL_ERASING;
}

// Drives that could serve a volume don't make its data good: after a loss only the host may bring it back.
// Data that was in a failed old layout is lost, even if the new one could do without those drives.
bool must_stay_failed(unsigned unit, bool accepted)
{
    return (lies_in_old_layout(unit) && unit_old_cfg(unit)->volume_state == VOL_FAILED) ||
           global_ris->ctlr.lost_cache_volume_map.has(unit) ||
           global_ris->array_config.expand_stuff.failed_expand_volume_map.has(unit) ||
           (latch_failed_drives && (accepted || sldd[unit].media_exchanged));
}

void tell_host_of_return(unsigned unit, volume_state_code state)
{
    const volume_state_code before = unit_cfg(unit)->volume_state;
    const bool exchanged = sldd[unit].media_exchanged.exchange(0);
    if ((exchanged || before == VOL_FAILED || has_no_medium(before)) && !has_no_medium(state)) {
        drop_clean_blocks_of_volume(static_cast<u8>(unit));
        SetPendingUAcondition(unit, UA_STATE_CHANGED);
    }
}

void update_current_layout(unsigned unit)
{
    logical_data *volume = unit_cfg(unit);
    bool accepted;
    volume_state_code state = state_from_members(unit, volume, &accepted);
    accepted |= volume->volume_state == VOL_FAILED && volume->replaced_marked_ok_map.any();
    update_spare_status(ANY_UNIT);

    bool report_exchange = false;
    if (state != VOL_FAILED && state != VOL_UNUSED) {
        if (must_stay_failed(unit, accepted)) {
            state = VOL_FAILED;
            report_exchange = latch_failed_drives && accepted && !sldd[unit].media_exchanged;
        } else {
            end_dormancy(unit);
            forget_returned_drives(unit);
            volume->unit_flags &= ~UNIT_FAILED_BY_REPLACEMENT;
            tell_host_of_return(unit, state);
        }
    }
    if (report_exchange && media_can_be_accepted(volume))
        sldd[unit].media_exchanged = 1;

    // `unit_state` may just have marked blank replacements MEMBER_OK. `_log_event` can release the global lock, so set
    // VOL_FAILED first: otherwise a read could be served from a blank drive.
    change_volume_state(unit, state);
    if (report_exchange)
        _log_event(EVENT_MEDIA_EXCHANGED, unit);
    if (has_given_up(unit, volume))
        give_up_substitutes(unit, volume);
}

}  // namespace

void update_global_drive_states()
{
    interrupts_off lock;
    if (!global_ris)
        return;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        global_ris->array_config.drive_status[drive] = drive_status_of(drive);
}

void update_logical_unit_state(unsigned unit)
{
    interrupts_off lock;
    if (!unit_in_use(unit) || IoPathVars.abnormal_volume_state)
        return;
    update_global_drive_states();

    const logical_data *volume = unit_cfg(unit);
    const bool waits_for_space = volume->volume_state == VOL_RPI_PENDING || volume->volume_state == VOL_NOT_AVAILABLE;
    if (waits_for_space && overlaps_expanding_volumes(unit))
        return;

    if (lies_in_old_layout(unit))
        update_old_layout(unit);
    update_current_layout(unit);
    update_global_drive_states();

    if (volume->volume_state != VOL_FAILED && volume->in_use() && cache.write_cache_present)
        reset_flush_errors();
}

}  // namespace tarvo
