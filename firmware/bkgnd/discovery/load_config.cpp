// Start-up: installing the configuration and reconciling it with the drives that were found. This runs before host
// commands, hot plugs and background work, so it takes no lock.
//
// A drive stays MEMBER_OK only if it holds the chosen copy of the record, or its own copy shows that it has missed no
// write of the volume (volume_history.cpp). Any other drive in a member's place is to be rebuilt, and an absent member
// is MEMBER_FAILED. If a volume goes on without a member, that is saved before the first write, so the drive can't come
// back as good. What the user can still undo is never saved: a volume that has failed only because drives are absent is
// stored as it was (dormant_volumes.cpp), and when the drives are refused, as with VOL_WRONG_REPLACE, the record isn't
// written at all.
#include "firmware/bkgnd/discovery/load_config.h"

#include <algorithm>

#include "firmware/bkgnd/discovery/array_roaming.h"
#include "firmware/bkgnd/discovery/box_roaming.h"
#include "firmware/bkgnd/discovery/box_table.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/drive_roaming.h"
#include "firmware/bkgnd/discovery/returning_drive.h"
#include "firmware/bkgnd/discovery/spare_roaming.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/checkpoint.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/cache_memory.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/given_up_data.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/remap.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_format.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

namespace {

struct load_state {
    drive_ris_entry drive_ris_data[MAX_DRIVES];
    ris_copy_set copies;
    const ris *chosen;
    drives_behind behind;
    roamed_volumes roamed;
    u64 touched_units;  // a drive of theirs has changed its state
    bool changed;       // the drives no longer hold what the record says
    bool welcomed;      // a drive that holds its volumes' data has an older record
    bool wrong_drive;   // nothing may be saved
};

bool is_raid_drive_at_hand(unsigned drive)
{
    return is_at_hand(drive) && is_device_raid_mode(drive);
}

shared<drive_status_code> &status_of(unsigned drive)
{
    return global_ris->array_config.drive_status[drive];
}

// ---- Reading and installing.

bool read_all_copies(load_state &load)
{
    for (unsigned drive = 0; drive < std::min(PALMGR.MaxDrivesOnCtlr, MAX_DRIVES); drive++) {
        const bool readable = is_at_hand(drive) && get_connector_mode_for_device(drive) != CTRLR_MODE_HBA;
        if (readable && !read_ris(drive, &load.drive_ris_data[drive], &load.copies))
            return false;

        if (load.drive_ris_data[drive].copy)
            drive_params[drive].disk_has_RIS_present = true;
    }
    return true;
}

// An expansion was moving data through cache memory that should have been preserved, and is not there.
bool expansion_lost_its_cache()
{
    return global_ris->array_config.expand_stuff.in_progress && board_supports_data_preservation() &&
           !gb_backup_error() && !gb_restore_error() && !batteries_were_left_on &&
           !(global_ris->ctlr.cache_cfg_flags & CACHE_CFG_WITHOUT_BACKUP_POWER) && !configuration_sig_match();
}

void install(load_state &load, ris *image, const ris *chosen)
{
    load.chosen = chosen;
    copy_shared(image, chosen);
    global_ris = image;
    reset_ris_host_event_ptr();
    swapped_cables = 0;

    // This may give drives other indexes, so it comes before all that is noted by index.
    HandleMissingBox(load.drive_ris_data);
    load.behind = select_drives_behind(chosen, load.drive_ris_data);
    load.changed = (load.behind.joining | load.behind.others) != 0;
    if (expansion_lost_its_cache())
        IoPathVars.abnormal_volume_state = true;
}

void report_no_configuration(const load_state &load)
{
    UART_Print(0, "load_config debug info (NULL RIS, sc=0x%X, ymsc=0x%X):\n", swapped_cables.get(),
               yet_more_swapped_cables.get());
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_ris_entry &entry = load.drive_ris_data[drive];
        if (entry.copy)
            UART_Print(0, "  RIS D=0x%02X ID=0x%02X V=%u Sig=0x%08X UC=0x%X\n", drive, entry.drive_id, entry.selected,
                       entry.copy->array_config.config_signature.get(), entry.copy->array_config.save_count.get());
    }
}

// ---- Roaming.

// A rule from before solid-state drives were told apart must not shut out those that the volume already has.
void widen_drive_type_rule(logical_data *layout)
{
    bool has_ssd = false;
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++) {
        const unsigned drive = layout->occupant(slot);
        has_ssd |=
            is_at_hand(drive) && layout->drive_state[drive] == MEMBER_OK && drive_params[drive].rpm == RPM_SOLID_STATE;
    }

    drive_type_rule &rule = layout->drive_type_mix_allowance;
    if (rule < DRIVE_RULE_ANY || rule > DRIVE_RULE_SATA)
        rule = DRIVE_RULE_ANY;
    else if (has_ssd && rule == DRIVE_RULE_SATA_HDD)
        rule = DRIVE_RULE_SATA;
    else if (has_ssd && rule == DRIVE_RULE_SAS_HDD)
        rule = DRIVE_RULE_SAS;
}

// A save writes the drives outside `drive_was_configured` first, and erases the record on those in it that are no
// longer configured. Beside the selected drives that is right only for one whose erasure was cut. Any other copy is
// kept: the rest of its array may be plugged in later, and then needs it.
void note_drives_with_this_record(const load_state &load)
{
    for (unsigned drive : bits_in(drives_where(is_at_hand))) {
        const drive_ris_entry &entry = load.drive_ris_data[drive];
        drive_was_configured.set(drive, entry.selected || (!configured(drive) && was_leaving(load.chosen, entry)));
    }
}

// Behind a zoning expander a bay's index is not fixed, so a replacement may have turned up under another.
void place_zoned_replacements()
{
    if (!(PALMGR.Flags & PALMGR_ZONING) || board_is_merlo_mezz())
        return;
    for (unsigned drive : bits_in(drives_where(is_at_hand)))
        if (is_device_raid_mode(drive) && !configured(drive))
            search_for_missing_drive_replacement(drive, 0);
}

// May end without a configuration.
void roam(load_state &load)
{
    load.changed |= MoveDrives(load.chosen, load.drive_ris_data);
    follow_unit_numbers();
    MoveArray(load.chosen, load.drive_ris_data, &load.roamed);
    follow_unit_numbers();
    load.changed |= load.roamed.imported != 0;

    for (unsigned unit : units_in_use())
        widen_drive_type_rule(unit_cfg(unit));

    if (const unsigned spare = MoveSpares(load.drive_ris_data); spare != ANY_DRIVE) {
        UART_Print(0, "\n\nload_config() RIS Update needed, Moved Spare D%03u\n", spare);
        load.changed = true;
    }

    if (!MoveCleanup()) {
        note_drives_with_this_record(load);
        place_zoned_replacements();
    }
}

// ---- What older firmware didn't store.

void derive_group_fields(logical_data &layout)
{
    layout.num_parity_groups = 1;
    layout.drives_per_parity_group = layout.physical_drive_count;
    layout.parity_drive_count = layout.physical_drive_count - layout.primary_drive_count;
    if (layout.fault_tolerance_mode == FT_RAID1)
        layout.raid1 = 2;
}

void complete_older_record(load_state &load)
{
    for (unsigned unit : units_in_use()) {
        for_each_layout(global_ris.get(), unit, derive_group_fields);
        if (logical_data *layout = unit_cfg(unit); !has_page83_data(layout)) {
            generate_page83_data(layout->page_83_data, layout->configuration_signature);
            load.changed = true;
        }
    }

    for (rebuild_progress_record &progress : global_ris->array_config.rebuild_progress) {
        progress.big_blocks_left_to_rebuild.replace(0, progress.blocks_left_to_rebuild);
        progress.large_current_block.replace(0, progress.current_block);
        if (global_ris->header.entry.version <= RIS_VERSION_LAST_WITHOUT_PROGRESS)
            progress = {};
    }
}

// ---- The drives that are there.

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
    recall_drives_that_left_last(unit);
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
        // Accepting the unit would believe this drive too, and it isn't needed.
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

// Whether the write cache's data goes with what the drives have brought.
void compare_drives_with_cache(const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(drives_where(is_at_hand))) {
        const drive_ris_entry &entry = drives[drive];
        for (unsigned unit : units_in_use())
            if (const volume_account own =
                    find_volume(entry.older_copy ? entry.older_copy : entry.copy, *unit_cfg(unit)))
                note_fit(unit, drive, fit_with_cache(unit, own.layout(), own.copy->array_config.save_count));
    }
}

// The write cache holds data that was written after the drive had left the volume. With that the drive's old blocks
// would pass for the volume, and the drives that it belongs on would never get it.
void distrust_drives_older_than_cache(roamed_volumes *roamed)
{
    for (unsigned unit : units_in_use())
        roamed->trusted[unit] &= ~drives_with_fit(unit, data_fit::left_before);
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

// How old is what the drive holds of the unit, by its own record?
data_age age_on_drive(const load_state &load, unsigned unit, unsigned drive)
{
    const drive_ris_entry &entry = load.drive_ris_data[drive];
    const volume_account own = find_volume(entry.copy, *unit_cfg(unit));
    if (!is_at_hand(drive) || !own)
        return AGE_UNKNOWN;

    // In another member's place it is a stranger.
    const logical_data &layout = own.layout();
    if (part_of_data(layout, entry.drive_id) != part_of_data(*unit_cfg(unit), drive))
        return AGE_UNKNOWN;
    if (layout.drive_state[entry.drive_id] == MEMBER_OK)
        return age_of_data(layout, *unit_cfg(unit));

    // An old image has got a new record at an earlier start: see make_dormant().
    return layout.old_image_map.has(entry.drive_id) ? AGE_DOUBTFUL : AGE_UNKNOWN;
}

// For when the host accepts what the drives hold. They may have left the unit one after the other.
void note_data_on_drives(const load_state &load, unsigned unit)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (const data_age age = age_on_drive(load, unit, drive); age != AGE_UNKNOWN)
            sldd[unit].held[drive] = age;
}

void let_unit_lie_dormant_if_short_of_drives(const load_state &load, unsigned unit)
{
    const u32 at_hand = load.roamed.trusted[unit] & drives_where(is_at_hand);
    const volume_account account{global_ris, unit};
    if (serves(account, good_indexes(account) & at_hand))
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
            !load.drive_ris_data[drive].copy || index_in_copy(load.chosen, drive, load.drive_ris_data) == ANY_DRIVE;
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
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->volume_state == VOL_DEGRADED)
            activate_spare_needed(unit);

    // A volume that goes on without a drive must be saved before it takes a write, or the drive would come back as
    // MEMBER_OK with old data. A volume that has failed takes no writes.
    for (unsigned unit : bits_in(units_that_lost_a_drive))
        load.changed |= unit_cfg(unit)->volume_state != VOL_FAILED;

    load.changed |= update_logical_unit_redundant_path_flags(true, ANY_UNIT);
}

void reconcile_drives(load_state &load)
{
    if (cache.valid_data_present)
        compare_drives_with_cache(load.drive_ris_data);
    if (load.roamed.disputed != 0)
        return refuse_disputed_units(load);
    distrust_drives_older_than_cache(&load.roamed);

    for (unsigned unit : units_in_use()) {
        logical_data *layout = unit_cfg(unit);
        layout->unit_flags &= ~UNIT_FAILED_BY_REPLACEMENT;
        recall_drives_taken_for_good(unit);
        if (get_logical_data(unit)->volume_state == VOL_FAILED) {
            note_data_on_drives(load, unit);
            offer_drives_with_latest_data(unit);
            reconsider_failed_unit(load, unit);
        } else {
            let_unit_lie_dormant_if_short_of_drives(load, unit);
        }

        recall_drives_behind(unit, drives_where([&](unsigned drive) {
                                 return is_at_hand(drive) && load.drive_ris_data[drive].selected;
                             }));

        // The state of a unit that was stored dormant says nothing of the members that it has had to give up.
        const bool calls_itself_whole = layout->volume_state == VOL_OK || layout->volume_state == VOL_DEGRADED;
        if (is_dormant(unit) || (calls_itself_whole && count_drives_in_state(layout, MEMBER_REBUILD) != 0))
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

// ---- Finishing.

void apply_controller_settings()
{
    const ris_controller &ctlr = global_ris->ctlr;
    IoPathVars.validate_command_lists = ctlr.validate_command_lists.get();
    IoPathVars.elevator_sort_off = ctlr.disable_elevator.get();
    IoPathVars.more_cfg_flags = ctlr.more_cfg_flags.get();
    IoPathVars.misc_cfg_flags = ctlr.misc_cfg_flags.get();
    max_drive_queue_depth = ctlr.max_drive_queue_depth.get();
    PALMGR.DevPathSelMethod = ctlr.device_path_selection_method;
    IoPathVars.step_elevator_size = ctlr.elevator_trend_count;
    update_elevator(ctlr.fls_setting);

    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        configure_drive_cache(drive, nullptr);
        configure_queue_depth(drive);
    }
}

void finish_unit(load_state &load, unsigned unit)
{
    const logical_data *layout = unit_cfg(unit);
    if (layout->volume_state == VOL_NOT_AVAILABLE && !overlaps_expanding_volumes(unit)) {
        update_logical_unit_state(unit);
        load.changed |= layout->volume_state != VOL_NOT_AVAILABLE;
    }
    update_spare_status(unit);
}

// A volume takes no write elsewhere before all drives that serve it know of that.
u64 units_written_elsewhere(const roamed_volumes &roamed)
{
    u64 units = 0;
    for (unsigned unit : units_in_use()) {
        const volume_account account{global_ris, unit};
        const u32 current = good_indexes(account) & roamed.trusted[unit] & drives_where(is_at_hand);
        const u32 written = drives_with_fit(unit, data_fit::written_elsewhere);
        if (!(current & ~written) && serves(account, current))
            units |= unit_bit(unit);
    }
    return units;
}

// Returns whether the record has to be saved.
bool judge_cache_data(const roamed_volumes &roamed, bool drives_are_refused)
{
    cache.preserved_for_other_drives = expand_began_without_these_drives();
    if (const u64 outdated = units_written_elsewhere(roamed); drives_are_refused)
        units_outdated_in_cache = outdated;
    else
        discard_outdated_lines(outdated);

    // The drives' counts then show that they have been written without the memory.
    return holds_data_of_others();
}

bool lacks_its_copy(unsigned drive)
{
    return is_at_hand(drive) && spare_for_unit(drive, ANY_UNIT) && !drive_params[drive].disk_has_RIS_present;
}

void finish_interrupted_remap(const load_state &load)
{
    ris_remap &remap = global_ris->array_config.remap_data;
    if (!remap.in_progress)
        return;

    if (load.drive_ris_data[remap.drive].selected) {
        finish_remap();
    } else {
        remap.in_progress = 0;
        save_ris();
    }
}

// A member's image has been copied onto another disk. Should that be alone at a later start, the others couldn't tell
// whose record it brings back, unless they have been told.
bool a_member_is_another_disk()
{
    return drives_where([](unsigned drive) {
               return is_at_hand(drive) && configured(drive) && !is_same_disk(global_ris, drive, drive);
           }) != 0;
}

void bring_into_service(load_state &load, bool start_rebuild)
{
    complete_older_record(load);
    set_unsupported_configs();
    if (!dual_domain_supported)
        ris_clear_redundant_path_fields();
    update_last_unit_in_use();
    update_unit_to_array();

    // The cache's restart may write to a queued volume, before the expansion's own restart.
    expand_update_status();
    erase_restart();

    reconcile_drives(load);
    apply_controller_settings();
    if (global_ris->ctlr.auto_drive_slamming || (start_rebuild && !IoPathVars.abnormal_volume_state))
        rebuild_needed = true;
    for (unsigned unit : units_in_use())
        finish_unit(load, unit);
    const u64 with_given_up_data = load.wrong_drive ? 0 : admit_given_up_data();
    load.changed |= with_given_up_data != 0;
    if (cache.valid_data_present)
        load.changed |= judge_cache_data(load.roamed, load.wrong_drive);

    ris_load_complete = true;
    load.changed |= a_member_is_another_disk();
    update_dev_tbl_in_ris(ANY_DRIVE);
    if (load.wrong_drive)
        return;
    catch_up_drives(load.chosen, load.behind, load.drive_ris_data);
    if (cache.valid_data_present)
        note_save_done_in_cache();

    if (load.welcomed) {
        save_ris_and_wait();
    } else if (load.changed || drives_where(lacks_its_copy) != 0) {
        save_ris();
    }
    forget_given_up_data(with_given_up_data);
    finish_interrupted_remap(load);
}

// False when there wasn't the memory to try.
bool find_configuration(load_state &load)
{
    ris *image = get_ris_memory();
    if (!image)
        return false;

    const bool read = read_all_copies(load);
    if (!read) {
        IoPathVars.abnormal_volume_state = true;
        sob_error("Failed to load ris from drives. Aborting loading the config\n");
    } else if (const ris *chosen = choose_configuration(load.drive_ris_data)) {
        install(load, image, chosen);
        roam(load);
    }

    if (!global_ris)
        __mem_free(MEM_LPRAM, image);
    return read;
}

}  // namespace

void load_config(bool start_rebuild)
{
    assert_in_task(TASK_PARSE);
    if (global_ris || IoPathVars.all_connectors_hba)
        return;

    load_state load{};
    IoPathVars.abnormal_volume_state = false;
    if (!find_configuration(load)) {
        yet_more_swapped_cables |= IMPORT_OUT_OF_MEMORY;
        free_all_valid_ris_structures(&load.copies);
        return;
    }

    latch_failed_drives = true;
    cache.preserved_data_obsolete = false;
    cache.preserved_for_other_drives = false;
    if (global_ris)
        bring_into_service(load, start_rebuild);
    else
        report_no_configuration(load);
    ris_load_complete = true;
    free_all_valid_ris_structures(&load.copies);

    RPI_init();
    update_volume_raid_offload(ANY_UNIT);
    print_ris_all();
}

}  // namespace tarvo
