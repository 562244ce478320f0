// Start-up: settles what each drive, here or absent, is to the volumes of the configuration.
//
// A drive stays MEMBER_OK only if it holds the chosen copy of the record, or its own copy shows that it has missed no
// write of the volume (volume_history.cpp). Any other drive in a member's place is MEMBER_REBUILD, and an absent member
// MEMBER_FAILED. If a volume goes on without a member, that is saved before the first write, so the drive can't come
// back as good. What the user can still undo is never saved: a volume that has failed only because drives are absent is
// stored as it was (dormant_volumes.cpp), and when drives are refused as MEMBER_WRONG, the record isn't written at all.
//
// Tests: tests/outside/configuration/forgotten_disks_test.cpp and configuration_roaming_test.cpp.
#include "firmware/bkgnd/discovery/reconcile_drives.h"

#include "firmware/bkgnd/discovery/box_table.h"
#include "firmware/bkgnd/discovery/judge_cache_data.h"
#include "firmware/bkgnd/discovery/returning_drive.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

bool is_raid_drive_at_hand(unsigned drive)
{
    return is_at_hand(drive) && is_device_raid_mode(drive);
}

shared<drive_status_code> &status_of(unsigned drive)
{
    return global_ris->array_config.drive_status[drive];
}

// For a unit that was saved as VOL_FAILED and may have its drives again. `media_exchanged` is lost in a restart, but
// `replaced_marked_ok_map` is stored: if it names a drive, that one may not hold what it should, and the unit stays
// failed until the host accepts it.
void reconsider_failed_unit(load_state &load, unsigned unit)
{
    logical_data *layout = unit_cfg(unit);
    const u32 usable =
        drives_where([&](unsigned drive) { return is_at_hand(drive) && layout->drive_state[drive] == MEMBER_OK; });
    const bool acceptable = layout->replaced_marked_ok_map.any() && can_be_served_from(*layout, usable);

    disable_vol_state_change_log = true;
    if (!acceptable)
        update_logical_unit_state(unit);
    load.changed |= layout->volume_state != VOL_FAILED;
    if (acceptable || (layout->volume_state != VOL_FAILED && layout->replaced_marked_ok_map.any())) {
        layout->unit_flags |= UNIT_FAILED_BY_REPLACEMENT;
        set_media_exchanged(unit, true);
        change_volume_state(unit, VOL_FAILED);
    } else if (layout->volume_state != VOL_FAILED) {
        log_volume_state_change(unit, VOL_FAILED, layout->volume_state);
    }
    disable_vol_state_change_log = false;
}

// The units that have the drive as member or spare although it can't be trusted to hold their data.
u64 units_strange_to(const load_state &load, unsigned drive)
{
    u64 units = 0;
    for (unsigned unit : units_in_use()) {
        // A drive that was kept out isn't needed. Once taken in, it would be believed when the host accepts the unit.
        const bool waits_in_old_layout =
            drive_in_old_unit(drive, unit) && unit_old_cfg(unit)->drive_state[drive] != MEMBER_FAILED;
        const bool kept_out = (unit_cfg(unit)->unit_flags & UNIT_FAILED_BY_REPLACEMENT) &&
                              unit_cfg(unit)->drive_state[drive] == MEMBER_FAILED && !waits_in_old_layout;

        if (!(load.roamed.trusted[unit] & drive_bit(drive)) && !kept_out &&
            (drive_in_unit(drive, unit) || spare_for_unit(drive, unit) || drive_in_old_unit(drive, unit)))
            units |= unit_bit(unit);
    }
    return units;
}

// A drive that a volume has waited for is back, and must get the record before the volume takes a write.
void welcome_returned_drives(load_state &load)
{
    for (unsigned unit : units_in_use()) {
        for (unsigned drive : bits_in(load.roamed.trusted[unit] & drives_where(is_at_hand))) {
            if (!load.drive_ris_data[drive].selected) {
                status_of(drive) = DRIVE_STATUS_NORMAL;
                load.changed = load.welcomed = true;
            }
        }
    }
}

// Which data does the drive have of the unit? Its own record tells, or that of the others when it is absent.
data_age age_on_drive(const load_state &load, unsigned unit, unsigned drive)
{
    const logical_data &live = *unit_cfg(unit);
    if (!is_at_hand(drive)) {
        const u32 latest = drives_with_data(&live) | (live.catching_up_map.mask() & live.old_image_map.mask());
        return !queued_for_expansion(global_ris, unit) && (latest & drive_bit(drive)) ? AGE_LATEST : AGE_UNKNOWN;
    }
    const drive_ris_entry &entry = load.drive_ris_data[drive];
    return age_by_record(drive, unit, entry.copy, entry.drive_id);
}

// For when the host accepts what the drives hold. They may have left the unit one after the other.
void note_data_on_drives(const load_state &load, unsigned unit)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        sldd[unit].held[drive] = age_on_drive(load, unit, drive);
}

void let_unit_lie_dormant_if_incomplete(const load_state &load, unsigned unit)
{
    const u32 at_hand = load.roamed.trusted[unit] & drives_where(is_at_hand);
    const volume_account account{global_ris, unit};
    if (serves(account, good_indexes(account) & at_hand) && !lacks_progress(unit))
        return;
    note_data_on_drives(load, unit);
    make_dormant(unit, ~at_hand);
}

// A disk that a volume is down without isn't taken in for another member: that would cost it its record, by which it is
// known once it is put back.
void leave_misplaced_members_alone(const load_state &load)
{
    u32 trusted = 0;
    for (unsigned unit : units_in_use())
        trusted |= load.roamed.trusted[unit];

    for (unsigned drive : bits_in(drives_where(is_raid_drive_at_hand) & drives_where(configured) & ~trusted)) {
        const drive_ris_entry &entry = load.drive_ris_data[drive];
        for (unsigned unit : units_in_use()) {
            const bool is_missed = is_dormant(unit) || unit_cfg(unit)->volume_state == VOL_FAILED;
            if (!is_missed || !is_misplaced_member(drive, unit, entry.copy, entry.drive_id))
                continue;
            UART_Print(0, "D%03u is left alone, because U%02u needs it in another bay\n", drive, unit);
            drives_left_alone |= drive_bit(drive);
        }
    }
}

// Somebody has pulled a good drive instead of the failed one. Nothing is changed until it is put back.
void mark_wrong_drive(load_state &load, unsigned drive)
{
    for (unsigned unit : units_in_use()) {
        if (drive_in_unit(drive, unit)) {
            unit_cfg(unit)->set_member_state(drive, MEMBER_WRONG);
            change_volume_state(unit, VOL_WRONG_REPLACE);
        }
    }
    IoPathVars.abnormal_volume_state = true;
    status_of(drive) = DRIVE_STATUS_WRONG;
    load.wrong_drive = true;
}

void mark_replaced_drive(load_state &load, unsigned drive, u64 units)
{
    global_ris->array_config.remap_data.remapped_blocks[drive] = 0;
    status_of(drive) = DRIVE_STATUS_REPLACED;
    load.changed |= drive_in_unit(drive, ANY_UNIT);

    for (unsigned unit : bits_in(units)) {
        if (drive_in_unit(drive, unit) || spare_for_unit(drive, unit)) {
            if (!is_on_offer(unit, drive))
                unit_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);

            // The others have been started without it, but not written.
            if (drive_in_unit(drive, unit) && age_on_drive(load, unit, drive) == AGE_LATEST)
                sldd[unit].catching_up |= drive_bit(drive);
            load.touched_units |= unit_bit(unit);
        }
    }
}

bool was_good_member(unsigned drive, u64 units)
{
    for (unsigned unit : bits_in(units))
        if (drive_in_unit(drive, unit) && unit_cfg(unit)->drive_state[drive] == MEMBER_OK)
            return true;
    return false;
}

void take_in_stranger(load_state &load, unsigned drive, u64 units, bool a_member_is_missing)
{
    if (drive_in_unit(drive, ANY_UNIT) || spare_for_unit(drive, ANY_UNIT)) {
        if (rebuild_progress_record &progress = global_ris->array_config.rebuild_progress[0];
            progress.drive_rebuilding == drive)
            progress = {};

        const bool foreign =
            !load.drive_ris_data[drive].copy || index_in_copy(load.chosen, drive, load.drive_ris_data) == NO_DRIVE;
        if (foreign && a_member_is_missing && status_of(drive) == DRIVE_STATUS_NORMAL && was_good_member(drive, units))
            mark_wrong_drive(load, drive);
        else
            mark_replaced_drive(load, drive, units);
    }

    for (unsigned unit : bits_in(units))
        if (drive_in_old_unit(drive, unit))
            unit_old_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);
}

void take_in_strangers(load_state &load)
{
    bool a_member_is_missing = false;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        a_member_is_missing |= drive_in_unit(drive, ANY_UNIT) && status_of(drive) == DRIVE_STATUS_MISSING;

    for (unsigned drive : bits_in(drives_where(is_raid_drive_at_hand)))
        if (const u64 units = units_strange_to(load, drive))
            take_in_stranger(load, drive, units, a_member_is_missing);
}

// Nothing is served or written until the drives of one side are taken out. Should the host overrule that, it must not
// be served from a drive that holds nothing of the volume.
void refuse_disputed_units(load_state &load)
{
    for (unsigned drive : bits_in(drives_where(is_raid_drive_at_hand)))
        if (const u64 units = units_strange_to(load, drive))
            take_in_stranger(load, drive, units, false);

    for (unsigned unit : bits_in(load.roamed.disputed)) {
        for (unsigned drive : bits_in(load.roamed.rivals)) {
            UART_Print(0, "U%02u has gone on both with and without D%03u\n", unit, drive);
            if (drive_in_unit(drive, unit))
                unit_cfg(unit)->set_member_state(drive, MEMBER_WRONG);
        }
        change_volume_state(unit, VOL_WRONG_REPLACE);
    }
    volume_is_disputed = true;
    IoPathVars.abnormal_volume_state = true;
    load.wrong_drive = true;
}

// Returns the units that have lost a drive.
u64 mark_missing_drives()
{
    u64 units = 0;
    for (unsigned drive : bits_in(~drives_where(is_at_hand))) {
        for (unsigned unit : units_in_use()) {
            if (drive_in_old_unit(drive, unit) && unit_old_cfg(unit)->drive_state[drive] != MEMBER_FAILED) {
                unit_old_cfg(unit)->set_member_state(drive, MEMBER_FAILED);
                units |= unit_bit(unit);
            }
            if (!drive_in_unit(drive, unit) || unit_cfg(unit)->drive_state[drive] == MEMBER_FAILED)
                continue;
            UART_Print(0, "Detected sudden missing drive %u in unit %u\n", drive, unit);
            status_of(drive) = DRIVE_STATUS_MISSING;
            unit_cfg(unit)->set_member_state(drive, MEMBER_FAILED);
            units |= unit_bit(unit);
        }
    }
    return units;
}

void note_absent_drives()
{
    for (unsigned drive : bits_in(~drives_where(is_at_hand))) {
        if (const failure_reason reason = drive_params[drive].init_failure_reason; reason != FAIL_NONE)
            global_ris->array_config.drive_failure_reason[drive] = reason;
        for (unsigned unit : units_in_use())
            unit_cfg(unit)->replaced_marked_ok_map.remove(drive);
    }
}

void fail_unfit_replacements(load_state &load)
{
    for (unsigned drive : bits_in(drives_where(is_raid_drive_at_hand))) {
        if (status_of(drive) != DRIVE_STATUS_REPLACED)
            continue;

        const bool right_type = valid_replacement_type(drive);
        if (!right_type || !valid_replacement_size(drive, nullptr)) {
            fail_drive(drive, nullptr, right_type ? FAIL_TOO_SMALL_AT_LOAD : FAIL_WRONG_TYPE_AT_LOAD);
            load.changed = true;
        }
    }
}

void recompute_touched_units(load_state &load, u64 units_that_lost_a_drive)
{
    for (unsigned unit : bits_in(load.roamed.imported | load.touched_units | units_that_lost_a_drive)) {
        update_logical_unit_state(unit);
        activate_spare_needed(unit);
    }

    // The power may have gone after a member's failure was saved, and before its spare's activation was.
    offer_free_spares();

    // A volume that goes on without a drive must be saved before it takes a write, or the drive would come back as
    // MEMBER_OK with old data. A volume that has failed takes no writes.
    for (unsigned unit : bits_in(units_that_lost_a_drive))
        load.changed |= unit_cfg(unit)->volume_state != VOL_FAILED;

    load.changed |= update_logical_unit_redundant_path_flags(true, ANY_UNIT);
}

}  // namespace

void reconcile_drives(load_state &load)
{
    if (cache.preserved == preserved_data::found)
        compare_drives_with_cache(load.drive_ris_data);
    if (load.roamed.disputed != 0)
        return refuse_disputed_units(load);
    distrust_drives_older_than_cache(&load.roamed);

    for (unsigned unit : units_in_use()) {
        logical_data *layout = unit_cfg(unit);
        layout->unit_flags &= ~UNIT_FAILED_BY_REPLACEMENT;
        if (get_logical_data(unit)->volume_state == VOL_FAILED) {
            note_data_on_drives(load, unit);
            offer_drives_with_latest_data(unit);
            reconsider_failed_unit(load, unit);
        } else {
            let_unit_lie_dormant_if_incomplete(load, unit);
        }

        recall_drives_behind(unit, drives_where([&](unsigned drive) {
                                 return is_at_hand(drive) && load.drive_ris_data[drive].selected;
                             }));

        // The state of a unit that was stored dormant says nothing of the members that it has had to give up.
        const bool calls_itself_whole = layout->volume_state == VOL_OK || layout->volume_state == VOL_DEGRADED;
        const bool is_whole = count_drives_in_state(layout, MEMBER_OK) == layout->physical_drive_count;
        if (is_dormant(unit) || (calls_itself_whole && !is_whole))
            load.touched_units |= unit_bit(unit);
    }

    leave_misplaced_members_alone(load);
    welcome_returned_drives(load);
    take_in_strangers(load);
    const u64 units_that_lost_a_drive = load.wrong_drive ? 0 : mark_missing_drives();
    note_absent_drives();
    fail_unfit_replacements(load);
    if (!load.wrong_drive)
        recompute_touched_units(load, units_that_lost_a_drive);

    for (unsigned unit : units_in_use())
        unit_cfg(unit)->spare_status &= ~(SPARE_REBUILDING | SPARE_PREDICTIVE_REBUILDING);
    update_global_drive_states();
    load.changed |= UpdateBoxMove();
}

}  // namespace tarvo
