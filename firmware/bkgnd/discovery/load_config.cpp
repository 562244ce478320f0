// Start-up: takes in the configuration record, and saves it again if the drives no longer hold what it says.
//
// One of the drives' copies becomes the live record, and gets the volumes that other copies know better or alone. Then
// reconcile_drives.cpp settles what each drive is to them, and judge_cache_data.cpp what becomes of preserved writes.
// The load ends in one of three states: without a configuration (`global_ris` is null), in service, or with the drives
// refused (`wrong_drive`): then nothing is saved until the user has put them right.
//
// This runs before host commands, hot plugs and background work, so it takes no lock.
//
// Tests: tests/outside/configuration/, above all configuration_power_cuts_test.cpp.
#include "firmware/bkgnd/discovery/load_config.h"

#include <algorithm>

#include "firmware/bkgnd/discovery/box_roaming.h"
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/drive_roaming.h"
#include "firmware/bkgnd/discovery/judge_cache_data.h"
#include "firmware/bkgnd/discovery/reconcile_drives.h"
#include "firmware/bkgnd/discovery/spare_roaming.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/gb/backup_power.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/given_up_data.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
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
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

namespace {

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

    // HandleMissingBox() may give drives other indexes, so it comes before all that is noted by index.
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

    if (const unsigned spare = MoveSpares(load.drive_ris_data); spare != NO_DRIVE) {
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
    if (cache.preserved == preserved_data::found)
        load.changed |= judge_cache_data(load.roamed, load.wrong_drive);

    ris_load_complete = true;
    load.changed |= a_member_is_another_disk();
    update_dev_tbl_in_ris(ANY_DRIVE);
    if (load.wrong_drive)
        return;
    catch_up_drives(load.chosen, load.behind, load.drive_ris_data);
    if (cache.preserved != preserved_data::none && !load.welcomed)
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
