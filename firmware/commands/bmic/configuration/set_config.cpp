// SET_CONFIG: creating a volume, changing its parameters and deleting it.
#include "firmware/commands/bmic/configuration/set_config.h"

#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/discovery/box_table.h"
#include "firmware/bkgnd/discovery/hot_plug.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/discovery/unfail_drive.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/expand/readiness.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/bkgnd/surface/surface.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/given_up_data.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/commands/bmic/configuration/config_validation.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/configuration/volume_identity.h"
#include "firmware/commands/bmic/disks_meant.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/cli/volumes/ris_console.h"
#include "firmware/commands/hooks.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/health_log.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/unit_attention.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/common/drive_order.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/deleted_volumes.h"
#include "firmware/volumes/ris/destroy_ris.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// A buffer that ends before its drive count would read as a deletion.
constexpr u32 SHORTEST_BUFFER = offsetof(config_buffer, fault_tolerance_mode);

u32 indexes_of_unit(unsigned unit)
{
    return drives_where([unit](unsigned index) {
        return drive_in_unit(index, unit) || drive_in_old_unit(index, unit) || spare_for_unit(index, unit);
    });
}

// Another volume may need the record that the disk has, or has given the disk up and is spared its return.
bool others_need_record(unsigned unit, u32 places)
{
    const bool can_come_back = unit_cfg(unit)->volume_state == VOL_FAILED;
    for (unsigned other : units_in_use())
        if (other != unit && (indexes_of_unit(other) & places) &&
            (!can_come_back || unit_cfg(other)->volume_state == VOL_FAILED))
            return true;
    return false;
}

// A disk that has been in another controller meanwhile may bring volumes from there.
bool was_saved_here_with(const logical_data &volume, unsigned drive)
{
    ris_copy_set copies{};
    drive_ris_entry stored;
    const bool found = read_ris(drive, &stored, &copies) && find_volume(stored.copy, volume) &&
                       memcmp(stored.copy->ctlr.board_serial_number, get_board_serial_number(),
                              sizeof stored.copy->ctlr.board_serial_number) == 0;
    free_all_valid_ris_structures(&copies);
    return found;
}

// Of a volume that may go: the members that would bring it back at the next start. They have failed or are in other
// bays, and so don't get the new record.
u32 lost_members(unsigned unit)
{
    return drives_where([unit](unsigned drive) {
        const bool idle = drive_params[drive].drive_present && is_device_raid_mode(drive) &&
                          (!configured(drive) || (drives_left_alone & drive_bit(drive)));
        const u32 places = idle || waits_for_next_start(drive) ? indexes_of_disk(drive) & indexes_of_unit(unit) : 0;
        return places != 0 && !others_need_record(unit, places);
    });
}

// Lets a failed drive take commands for its scope, or until another disk is in its bay. In every volume the drive stays
// failed.
class failure_suspended {
public:
    explicit failure_suspended(unsigned drive)
        : drive_(drive), handle_(active_path(pal_device(drive)).Handle), failed_(waits_for_next_start(drive))
    {
        if (failed_)
            set_failed(false);
    }
    ~failure_suspended()
    {
        if (failed_)
            set_failed(true);
    }
    failure_suspended(const failure_suspended &) = delete;

private:
    void set_failed(bool failed)
    {
        interrupts_off lock;
        if (active_path(pal_device(drive_)).Handle != handle_)
            return;
        drive_params[drive_].drive_present = !failed;
        if (failed)
            pal_device(drive_).DevState |= DEV_FAILED;
        else
            pal_device(drive_).DevState &= ~DEV_FAILED;
    }

    const unsigned drive_;
    const pal_handle handle_;
    const bool failed_;
};

void take_record_of(const logical_data &volume, u32 drives)
{
    for (unsigned drive : bits_in(drives)) {
        const failure_suspended answers(drive);
        if (status_failed(test_unit_ready(drive, nullptr)) ||
            (was_saved_here_with(volume, drive) && !corrupt_ris(drive)))
            UART_Print(0, "set_cfg: D%03u may still have the record of a volume that is gone\n", drive);
    }
}

// ---- Creating and changing.

bool overlaps_a_queued_volume(u32 drives, u64 first, u64 count)
{
    for (unsigned other : units_in_use())
        for (unsigned drive : bits_in(drives))
            if (drive_in_old_unit(drive, other) && overlapping_sectors(unit_old_cfg(other), first, count))
                return true;
    return false;
}

// Null when there is none. The volume's drives go on serving it, but for the spares that are left out.
const char *obstacle_to_change_in_place(const logical_data &now, const volume_geometry &geometry)
{
    if (now.volume_state == VOL_FAILED || now.volume_state == VOL_NOT_AVAILABLE)
        return nullptr;  // it has no data to lose
    if (!have_all_data(geometry.drive_map | geometry.spare_map, now))
        return "the disks that it would keep don't have all of its data";
    const u32 serving = drives_where([&](unsigned drive) { return drive_in_layout(&now, drive); });
    if (overlaps_a_queued_volume(serving, geometry.drive_offset, geometry.blocks_per_drive))
        return "another volume has yet to be moved out of that space";
    return nullptr;
}

bool may_configure(unsigned unit, const volume_geometry &geometry, bool in_place)
{
    const volume_state_code state = get_logical_volume_state(unit);
    if (state == VOL_RPI_ONGOING || state == VOL_RPI_PENDING) {
        UART_Print(0, "set_cfg: Set Config not available for volume state (U%02u, state=%s)!\n", unit,
                   volume_state_ascii(state));
        return false;
    }

    // A queued volume that has only lost a new drive still has all its data, in the old layout.
    if (expand_pending(unit) && (state != VOL_FAILED || unit_old_cfg(unit)->volume_state != VOL_FAILED)) {
        UART_Print(0, "set_cfg: Set Config not available for volume state (U%02u, state=%s)!\n", unit,
                   volume_state_ascii(VOL_NEEDS_EXPAND));
        return false;
    }
    if (!check_overlapping_volumes(unit, geometry))
        return false;
    if (const char *obstacle = in_place ? obstacle_to_change_in_place(*unit_cfg(unit), geometry) : nullptr) {
        UART_Print(0, "set_cfg: U%02u can't be changed: %s\n", unit, obstacle);
        return false;
    }

    for (unsigned drive : bits_in(geometry.drive_map | geometry.spare_map)) {
        if (drive_params[drive].sanitize_type != SANITIZE_TYPE_NONE) {
            UART_Print(0, "set_cfg: Cannot configure any drives undergoing sanitize (D%03u)\n", drive);
            return false;
        }

        // Once it has been taken in, every volume that has the disk rebuilds it, and so would this one.
        if (!in_place && drive == hot_plug_spinup_drive && configured(drive)) {
            UART_Print(0, "set_cfg: D%03u is still being taken in for another volume\n", drive);
            return false;
        }
    }
    return true;
}

bool start_new_record()
{
    ris *image = get_ris_memory();
    if (!image) {
        IoPathVars.abnormal_volume_state = true;
        UART_Print(0, "set_cfg: Cannot allocate enough memory for a global_ris\n");
        return false;
    }

    init_empty_ris(image);
    image->ctlr.validate_command_lists = IoPathVars.validate_command_lists.get();
    global_ris = image;
    return true;
}

// Whether every block of the volume stays where it is. Otherwise the command makes a new volume in its place.
bool keeps_layout(const logical_data &now, const config_buffer &buffer, const volume_geometry &geometry)
{
    const bool same_parity =
        now.fault_tolerance_mode != FT_RAID5 || (now.parity_distribution_mode == buffer.parity_distribution_mode &&
                                                 now.parity_shift_factor == buffer.parity_shift_factor);
    return now.in_use() && geometry.blocks_on_volume >= now.blocks_on_volume &&
           member_mask(&now) == geometry.drive_map && now.data_distribution_mode == buffer.data_distribution_mode &&
           now.fault_tolerance_mode == buffer.fault_tolerance_mode &&
           now.distribution_factor == geometry.distribution_factor && now.blocks_per_row == geometry.blocks_per_row &&
           now.offset_to_data == geometry.drive_offset && same_parity;
}

void store_parameters(logical_data *layout, const config_buffer &buffer, const volume_geometry &geometry)
{
    layout->configuration_signature = buffer.configuration_signature;
    layout->surface.control = buffer.surface_analysis_control;
    layout->operating_system = buffer.operating_system;
    layout->controller_order = buffer.controller_order;
    layout->additional_information = buffer.additional_information;
    layout->bios_disable = buffer.bios_disable;
    layout->drive_parameter_table = buffer.drive_parameter_table;
    layout->drive_type_mix_allowance = buffer.drive_type_mix_flags;
    memcpy(layout->scratch_pad, buffer.scratch_pad, sizeof layout->scratch_pad);
    layout->backed_out_write_drives = buffer.backed_out_write_drives;
    layout->parity_distribution_mode = buffer.parity_distribution_mode;
    layout->parity_shift_factor = buffer.parity_shift_factor;
    layout->more_unit_flags = buffer.more_unit_flags;

    layout->blocks_per_drive = geometry.blocks_per_drive;
    layout->blocks_on_volume = geometry.blocks_on_volume;
    layout->progress_data = geometry.drive_offset;

    layout->unit_flags.clear();
    layout->alignment_adjust = 0;
    layout->replaced_marked_ok_map.clear();
    layout->miscellaneous_unit_flags &= ~UNIT_NOT_SUPPORTED;
    layout->roc_flag = 1;
}

void store_layout(logical_data *layout, const config_buffer &buffer, const volume_geometry &geometry)
{
    layout->data_distribution_mode = buffer.data_distribution_mode;
    layout->blk_size_shift_factor = 0;
    layout->distribution_factor = geometry.distribution_factor;
    layout->offset_to_data = geometry.drive_offset;
    layout->blocks_per_row = geometry.blocks_per_row;
    layout->bytes_per_group = geometry.distribution_factor * BLOCK_BYTES * (geometry.primary_drive_count - 1);
    set_level_and_drive_counts(layout, buffer.level(), geometry.physical_drive_count, geometry.primary_drive_count);
}

void place_members(logical_data *layout, unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    layout->reset_drives();
    layout->spare_assignment_map.clear();

    unsigned slot = 0;
    for (unsigned drive : bits_in(geometry.drive_map)) {
        const bool usable = drive_params[drive].drive_present && !drive_params[drive].offline;
        layout->drive_map[slot++] = static_cast<u8>(drive);
        layout->set_member_state(drive, usable ? MEMBER_OK : MEMBER_FAILED);
    }
    if (!(buffer.configuration_flags & CONFIG_KEEP_DRIVE_ORDER))
        reorder_drive_map(layout);

    if (u8 order[MAX_DRIVES]; requested_drive_order(buffer, geometry, order)) {
        UART_Print(0, "set_cfg: using drive order specified by config utility, U%02u\n", unit);
        for (slot = 0; slot < geometry.physical_drive_count; slot++)
            layout->drive_map[slot] = order[slot];
    }
}

void lay_out_afresh(logical_data *layout, unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    store_layout(layout, buffer, geometry);
    place_members(layout, unit, buffer, geometry);
    init_nwy_zone(layout);
    layout->surface.flags.clear();
    layout->surface.wait_for_first_write = true;
    layout->split_config_sig = 0;
}

void begin_new_volume(unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    logical_data *layout = unit_cfg(unit);
    lay_out_afresh(layout, unit, buffer, geometry);
    layout->unit_encryption_flags = {};
    layout->additional_unit_encryption_flags = 0;
    forget_boot_volume(layout);
    give_new_identity(unit);
}

void request_full_scan(logical_data *layout)
{
    surface_reinitialize(layout);
    surface_state &surface = layout->surface;
    surface.days_without_pass = 0;
    surface.repaired_count = 0;
    surface.last_pass_duration_s = 0;
    surface.pass_count = 0;
    surface.starts_this_pass = 0;
    surface.reassigned_blocks = 0;
}

// Where a spare serves beside the member that it is a copy of, parity is made to fit one of the two. So they must also
// have the same in the room that the volume has gained.
void renew_copies_of_members(logical_data *layout)
{
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++) {
        const unsigned member = layout->drive_map[slot], spare = layout->occupant(slot);
        if (spare != member && layout->drive_state[member] == MEMBER_OK && layout->drive_state[spare] == MEMBER_OK)
            layout->set_member_state(spare, MEMBER_REBUILD);
    }
}

void enter_first_state(unsigned unit, bool rapid_parity_init)
{
    logical_data *layout = unit_cfg(unit);
    volume_state_code state = VOL_OK;
    if (overlaps_expanding_volumes(unit))
        state = rapid_parity_init ? VOL_RPI_PENDING : VOL_NOT_AVAILABLE;
    change_volume_state(unit, state);

    layout->redundant_path_flags = bit_if(all_have_redundant_path(layout), PATHS_REDUNDANT);
    recompute_state_accepting_replacements(unit);
    if (layout->volume_state == VOL_DEGRADED || (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_PREDICTIVE_SPARES))
        activate_spare_needed(unit);
}

void write_unit(unsigned unit, const config_buffer &buffer, const volume_geometry &geometry, bool in_place)
{
    interrupts_off lock;
    end_refusal_to_serve();
    ris_array &array = global_ris->array_config;
    logical_data *layout = unit_cfg(unit);
    const bool was_failed = layout->volume_state == VOL_FAILED;
    const u64 old_size = layout->blocks_on_volume;

    end_dormancy(unit);
    drives_left_alone &= ~(in_place ? geometry.spare_map & ~layout->spare_assignment_map.mask()
                                    : geometry.drive_map | geometry.spare_map);
    copy_shared(unit_old_cfg(unit), layout);
    array.config_signature = buffer.configuration_signature.get();
    array.configured_drive_count = static_cast<u8>(buffer.controller_physical_drive_count.get());
    if (!in_place) {
        erase_abort(unit, ANY_DRIVE, ERASE_CONFIGURATION_CHANGED);
        if (layout->in_use())
            list_deleted_volume(*layout);
    }

    store_parameters(layout, buffer, geometry);
    if (!in_place)
        begin_new_volume(unit, buffer, geometry);
    assign_spares(layout, geometry.spare_map);

    const bool rescan_asked = buffer.surface_analysis_control.has(SURFACE_RESCAN_REQUESTED | SURFACE_WRITES_REFUSED);
    if (!in_place || was_failed || rescan_asked || old_size != geometry.blocks_on_volume)
        request_full_scan(layout);
    if (has_parity(layout) && old_size != geometry.blocks_on_volume)
        renew_copies_of_members(layout);

    // The zones have another size now, so nothing is known of any.
    if (in_place && CLZQ(old_size) != CLZQ(geometry.blocks_on_volume)) {
        layout->no_access_yet_zones = 0;
        layout->no_write_yet_zones = 0;
    }

    set_media_exchanged(unit, false);
    clear_forced_failure(unit);
    enter_first_state(unit, buffer.rapid_parity_init.has(CONFIG_RAPID_PARITY_INIT));

    if (buffer.more_unit_flags & UNIT_RAID_OFFLOAD)
        global_ris->ctlr.uncached_volume_map.add(unit);
    rebuild_cache_tables();
    ris_track_configuration_change(0);
}

void claim_drives(const volume_geometry &geometry)
{
    for (unsigned drive : bits_in(geometry.drive_map | geometry.spare_map)) {
        erase_abort(ANY_UNIT, drive, ERASE_CONFIGURATION_CHANGED);
        if (!configured(drive))
            drive_was_configured.remove(drive);
    }
    clear_import_errors();
}

// ---- Transforming.

// With backed memory a volume's data follows it into another layout. Without, that makes a new volume.
bool is_transformation(unsigned unit, bool in_place)
{
    return !in_place && board_supports_data_preservation() && unit_in_use(unit) &&
           unit_cfg(unit)->volume_state != VOL_FAILED;
}

// Null when there is none.
const char *obstacle_to_transformation(const logical_data &now, const logical_data &wanted)
{
    if (now.volume_state != VOL_OK || IoPathVars.abnormal_volume_state)
        return "the volume is not OK";
    if (wanted.blocks_on_volume < now.blocks_on_volume)
        return "the volume would shrink";
    if (count_drives_in_state(&wanted, MEMBER_OK) != wanted.physical_drive_count)
        return "a member is absent or offline";
    if (!safe_direction(now, wanted))
        return "the data would be overwritten before it is moved";
    if (cache_problem() || cache.preserved == preserved_data::kept)
        return "the cache module or its backup power is not ready";
    if (!chunk_fits_buffer(now, wanted))
        return "the cache module has no room for a chunk";
    if (overlaps_a_queued_volume(member_mask(&wanted), wanted.offset_to_data, wanted.blocks_per_drive))
        return "another volume has yet to be moved out of that space";
    return nullptr;
}

bool queue_transformation(unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    interrupts_off lock;
    logical_data *layout = unit_cfg(unit);
    logical_data wanted;
    copy_shared(&wanted, layout);
    store_parameters(&wanted, buffer, geometry);
    lay_out_afresh(&wanted, unit, buffer, geometry);
    assign_spares(&wanted, geometry.spare_map);
    request_full_scan(&wanted);
    if (const char *obstacle = obstacle_to_transformation(*layout, wanted)) {
        UART_Print(0, "set_cfg: U%02u can't be transformed: %s\n", unit, obstacle);
        return false;
    }

    for (unsigned drive : bits_in((geometry.drive_map | geometry.spare_map) & ~configured_drives(global_ris)))
        drive_was_configured.remove(drive);
    drives_left_alone &= ~(geometry.drive_map | geometry.spare_map);
    copy_shared(unit_old_cfg(unit), layout);
    copy_shared(layout, &wanted);
    global_ris->array_config.config_signature = buffer.configuration_signature.get();
    expand_queue(unit, *safe_direction(*unit_old_cfg(unit), wanted), 0);

    update_logical_unit_state(unit);
    update_configured_drive_count();
    rebuild_cache_tables();
    ris_track_configuration_change(0);
    return true;
}

bool transform(unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    if (!queue_transformation(unit, buffer, geometry))
        return false;
    claim_drives(geometry);
    finish_configuration_change();
    print_ris(unit);
    return true;
}

bool create_or_modify(unsigned unit, const config_buffer &buffer, const volume_geometry &geometry)
{
    // A volume that has failed in the queue doesn't lie in the layout that `cfg` has.
    const bool in_place = unit_in_use(unit) && !expand_pending(unit) && keeps_layout(*unit_cfg(unit), buffer, geometry);
    if (!may_configure(unit, geometry, in_place) || (!global_ris && !start_new_record()))
        return false;
    if (is_transformation(unit, in_place))
        return transform(unit, buffer, geometry);

    if (unit_in_use(unit) && !in_place)
        remember_lines_given_up_with(unit);
    expand_abort(unit, EXPAND_ENDED_BY_HOST);
    claim_drives(geometry);
    log_zhl_event(ZHL_CONFIGURATION, ZHL_INFORMATION, "U%02u created using RAID %s", unit,
                  raid_level_ascii(buffer.level(), buffer.data_distribution_mode));

    write_unit(unit, buffer, geometry, in_place);
    if (!in_place && (buffer.rapid_parity_init & CONFIG_ONLINE_PARITY_INIT))
        RPI_handle_OPO_config_request(unit);
    finish_configuration_change();

    UART_Print(0, "set_cfg: U%02u created or parameters modified\n", unit);
    print_ris(unit);
    if ((buffer.rapid_parity_init & CONFIG_RAPID_PARITY_INIT) && unit_cfg(unit)->volume_state != VOL_RPI_PENDING)
        RPI_handle_unit_request();
    return true;
}

// ---- Deleting. A save takes the record off a deleted volume's drives one after the other, and a loss of power in
// between would bring the volume back with some of its members. So it is first condemned in a save of its own, of which
// a start finds all or nothing, and a start deletes every volume that it finds condemned.

bool is_condemned(unsigned unit)
{
    return unit_in_use(unit) && unit_cfg(unit)->condemned == VOLUME_CONDEMNED;
}

void ris_delete_unit(unsigned unit)
{
    set_volume_raid_offload_allowed(unit, false);
    remember_lines_given_up_with(unit);
    RPI_delete_unit(unit);
    expand_abort(unit, EXPAND_ENDED_BY_HOST);
    {
        interrupts_off lock;
        unit_cfg(unit)->more_unit_flags &= ~UNIT_RAID_OFFLOAD;
        unit_cfg(unit)->condemned = 0;
        clear_import_errors();
        delete_unit(unit);
        update_configured_drive_count();
        ris_track_configuration_change(0);
        unit_cfg(unit)->configuration_signature = global_ris->array_config.config_signature;
    }
    finish_configuration_change();
}

bool condemn_on_request(unsigned unit, u32 signature)
{
    if (!global_ris) {
        UART_Print(0, "set_cfg: Cannot perform delete/expand without RIS present\n");
        return false;
    }

    UART_Print(0, "set_cfg: deleting logical unit U%02u\n", unit);
    if (!unit_in_use(unit)) {
        UART_Print(0, "set_cfg: delete failed, unit U%02u\n", unit);
        return false;
    }
    condemn(unit);
    ris_track_configuration_change(signature);
    log_zhl_event(ZHL_CONFIGURATION, ZHL_INFORMATION, "U%02u was deleted", unit);
    return true;
}

// Only of drives that no volume has: a disk that has come into a volume's bay is its replacement by now.
bool new_drives_are_still_there(const disks_meant &meant, const volume_geometry &geometry)
{
    for (unsigned drive : bits_in(geometry.drive_map | geometry.spare_map))
        if (!configured(drive) && !is_still_there(meant, drive))
            return false;
    return true;
}

// In memory alone, with host requests quiesced and background work suspended.
bool set_configuration(unsigned unit, config_buffer &buffer, const disks_meant &meant, bool was_failed)
{
    if (IoPathVars.abnormal_volume_state && cache_holds_dirty_data()) {
        UART_Print(0, "Set Configuration failure: Abnormal volume state with dirty cache\n");
        return false;
    }
    if (volume_is_disputed) {
        UART_Print(0, "Set Configuration failure: Drives of one volume have each gone on without the others\n");
        return false;
    }
    if (diag_data_retention_testing()) {
        UART_Print(0, "Set Configuration failure: Data Retention test in progress\n");
        return false;
    }

    IoPathVars.host_io_seen = true;
    volume_geometry geometry;
    if (!configuration_buffer_valid(&buffer, &geometry))
        return false;
    if (IoPathVars.all_connectors_hba) {
        UART_Print(0, "set_cfg: setcfg not allowed in HBA mode\n");
        return false;
    }

    if (buffer.logical_unit_physical_drive_count == 0)
        return condemn_on_request(unit, buffer.configuration_signature);

    // Changing a failed volume gives its data up. If it has only just failed, the host didn't mean that.
    if (get_logical_volume_state(unit) == VOL_FAILED && !was_failed) {
        UART_Print(0, "set_cfg: U%02u has failed since the host sent its command\n", unit);
        return false;
    }
    return new_drives_are_still_there(meant, geometry) && create_or_modify(unit, buffer, geometry);
}

// The volume that the unit was before the change, or zeros.
struct former_volume {
    logical_data layout{};
    u32 drives = 0;
    u32 lost = 0;

    explicit former_volume(unsigned unit)
    {
        if (!unit_in_use(unit))
            return;
        copy_shared(&layout, unit_cfg(unit));
        drives = indexes_of_unit(unit);
        lost = lost_members(unit);
    }

    bool has_gone(unsigned unit) const
    {
        return is_condemned(unit) ||
               memcmp(layout.page_83_data, unit_cfg(unit)->page_83_data, sizeof layout.page_83_data) != 0;
    }
};

void tell_drives(unsigned unit, const former_volume &before, bool first_volume)
{
    const u32 drives_now = is_condemned(unit) ? 0 : indexes_of_unit(unit);

    // The lost drives first: after a loss of power a lone record of an older state would be believed.
    if (before.has_gone(unit))
        take_record_of(before.layout, before.lost & ~drives_now);
    for (unsigned drive : bits_in(first_volume ? ~u32{0} : before.drives | drives_now))
        configure_drive_cache(drive, nullptr);
    save_ris_and_wait();
    update_drive_leds(ALL_DRIVE_LEDS);
}

}  // namespace

handler_result bmic_set_configuration(logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    if (unit >= MAX_CONFIGURED_UNITS) {
        UART_Print(0, "set_cfg: U%02u >= U%02u!\n", unit, MAX_CONFIGURED_UNITS);
        return finish_command(lreq, STATUS_INVALID);
    }
    if (command_data_bytes(lreq) < SHORTEST_BUFFER) {
        UART_Print(0, "set_cfg: buffer too short (%lu bytes)\n", command_data_bytes(lreq));
        return finish_command(lreq, STATUS_INVALID);
    }

    auto buffer = fetch_command_data<config_buffer>(lreq);
    const disks_meant meant = disks_in_their_bays();
    const bool was_failed = get_logical_volume_state(unit) == VOL_FAILED;

    // Lines that cannot be written do not stop the change: it may be the deletion of their failed volume.
    standstill change(lreq);
    const bool first_volume = !global_ris;
    const former_volume before(unit);
    const bool done = set_configuration(unit, buffer, meant, was_failed);
    update_volume_raid_offload(unit);
    surface_refresh_unit(unit);

    // Only this volume has to wait for disks that may be sick.
    change.let_go_on_but(unit_bit(unit));
    if (done) {
        tell_drives(unit, before, first_volume);
        delete_condemned_volumes();
    }
    return finish_command(lreq, done ? STATUS_GOOD : STATUS_INVALID);
}

void condemn(unsigned unit)
{
    interrupts_off lock;
    end_dormancy(unit);  // or the save would store its earlier definition
    unit_cfg(unit)->condemned = VOLUME_CONDEMNED;
}

void delete_condemned_volumes()
{
    assert_task_context();
    bool any = false;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (is_condemned(unit)) {
            ris_delete_unit(unit);
            any = true;
        }
    if (!any)
        return;
    configure_drive_cache(ANY_DRIVE, nullptr);
    save_ris_and_wait();
    update_drive_leds(ALL_DRIVE_LEDS);
}

void delete_unit(unsigned unit)
{
    assert_interrupts_off();
    logical *entry = unit_entry(unit);
    list_deleted_volume(entry->cfg);
    change_volume_state(unit, VOL_UNUSED);

    entry->cfg.reset_drives();
    entry->volume_identifier = NO_VOLUME_IDENTIFIER;
    memset(entry->volume_label, 0, sizeof entry->volume_label);
    set_media_exchanged(unit, false);
    clear_forced_failure(unit);
    forget_boot_volume(&entry->cfg);

    ClearPendingUAconditions(unit);
    invalidate_cache_for_volume(static_cast<u8>(unit));
    erase_abort(unit, ANY_DRIVE, ERASE_CONFIGURATION_CHANGED);
}

void set_level_and_drive_counts(logical_data *layout, fault_tolerance_code fault_tolerance, u8 drives, u8 data_drives)
{
    layout->fault_tolerance_mode = fault_tolerance;
    layout->physical_drive_count = drives;
    layout->primary_drive_count = data_drives;
    layout->num_parity_groups = 1;
    layout->drives_per_parity_group = drives;
    layout->parity_drive_count = drives - data_drives;
    if (fault_tolerance == FT_RAID1 || fault_tolerance == FT_NWAY_MIRROR)
        layout->raid1 = drives / data_drives;
}

void assign_spares(logical_data *layout, u32 spares)
{
    const u32 before = layout->spare_assignment_map.mask();
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (!(spares & drive_bit(layout->spare_map[drive])))
            layout->spare_map[drive] = static_cast<u8>(drive);

    for (unsigned drive : bits_in(before & ~spares & ~member_mask(layout)))
        layout->set_member_state(drive, MEMBER_FAILED);
    for (unsigned drive : bits_in(spares & ~before))
        if (!drive_in_layout(layout, drive))
            layout->set_member_state(drive, drive_params[drive].drive_present ? MEMBER_REBUILD : MEMBER_FAILED);

    layout->spare_assignment_map.assign(spares);
    layout->spare_status = bit_if(spares != 0, SPARE_ASSIGNED);
}

bool have_all_data(u32 drives, const logical_data &volume)
{
    const u32 present = drives_where([](unsigned drive) { return drive_params[drive].drive_present; });
    return can_be_served_from(volume, drives & present & drives_with_data(&volume));
}

void clear_import_errors()
{
    swapped_cables = 0;
    more_swapped_cables = 0;
}

void clear_forced_failure(unsigned unit)
{
    end_dormancy(unit);
    global_ris->ctlr.lost_cache_volume_map.remove(unit);
    global_ris->array_config.expand_stuff.failed_expand_volume_map.remove(unit);
}

// During the refusal the volumes' states have not followed their members. A volume that can't do without the drive that
// a wrong one has replaced stays VOL_WRONG_REPLACE.
void end_refusal_to_serve()
{
    if (!IoPathVars.abnormal_volume_state)
        return;
    const host_io_held hold;
    interrupts_off lock;
    for (unsigned unit : bits_in(units_outdated_in_cache.exchange(0)))
        drop_outdated_lines(unit);
    IoPathVars.abnormal_volume_state = false;
    for (unsigned unit : units_in_use()) {
        const logical_data *layout = unit_cfg(unit);
        if (layout->volume_state == VOL_WRONG_REPLACE && !have_all_data(~0u, *layout))
            continue;
        update_logical_unit_state(unit);
        if (layout->volume_state == VOL_NEEDS_REBUILD)
            rebuild_needed = true;
        activate_spare_needed(unit);
    }
    if (const u64 returned = admit_given_up_data(); returned != 0) {
        save_ris_and_wait();
        forget_given_up_data(returned);
    }
}

void recompute_state_accepting_replacements(unsigned unit)
{
    assert_interrupts_off();
    latch_failed_drives = false;
    update_logical_unit_state(unit);
    latch_failed_drives = true;
    if (unit_cfg(unit)->volume_state == VOL_NEEDS_REBUILD)
        rebuild_needed = true;
}

void finish_configuration_change()
{
    assert_task_context();
    end_refusal_to_serve();
    update_last_unit_in_use();
    update_unit_to_array();
    update_dev_tbl_in_ris(ANY_DRIVE);
    update_present_boxes_in_ris();
    offer_free_spares();
}

}  // namespace tarvo
