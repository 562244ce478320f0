// Brings a disk that has arrived into service, and takes a device that has left out of it.
//
// Until the disk is identified and started it is `hot_plug_spinup_drive`. After that it has one of three states: back
// in the volumes that have its place, as far as state_on_return() trusts it; in `drives_left_alone` with its own
// record, because a failed volume needs it in another bay or was used apart from it; or failed, with its reason.
//
// Tests: tests/outside/drives/hot_plug_test.cpp.
#include "firmware/bkgnd/discovery/hot_plug.h"

#include "firmware/bkgnd/discovery/returning_drive.h"
#include "firmware/bkgnd/discovery/shelf_hot_plug.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/drive/drive_bandwidth.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/drive/identify/tape.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/enclosures.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/led_state.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

#include <cstring>

namespace tarvo {

preq_struct *hot_request;
shared<u32> hot_plug_spinup_drive = MAX_DRIVES;

namespace {

// A drive is left alone for this long after its link has come up.
constexpr u32 SETTLE_TICKS = 1000;

constexpr unsigned START_ATTEMPTS = 3;
constexpr u32 START_PAUSE_TICKS = 50;
constexpr u32 PROBE_SENSE_BYTES = 4;

// As long as a request may take at a drive.
constexpr u8 MISSED_LIMIT_S = 20;
u8 seconds_missed[MAX_DRIVES];

bool zoning_is_on()
{
    return PALMGR.Flags.has(PALMGR_ZONING);
}

bool is_disk_bay_device(unsigned device)
{
    return is_sas_or_sata(pal_device(device)) && !drive_params[device].non_disk_device_present;
}

// False for a device in an external enclosure, which SES manages.
bool is_in_server(unsigned device)
{
    return pal_device(device).Flags.has(DEV_FLAG_DIRECT_ATTACHED | DEV_FLAG_BEHIND_ONBOARD_EXPANDER);
}

bool server_bays_use_ses()
{
    return board_get_onboard_expander_config(0) & ONBOARD_EXPANDER_REPORTS_BAYS_BY_SES;
}

// ---- Bringing a drive up

bool answers_request_sense(const drive_commands &commands)
{
    const auto ask = [&] { return status_succeeded(commands.fetch(SCSI_REQUEST_SENSE, PROBE_SENSE_BYTES)); };
    const auto has_failed = [&] { return drive_params[commands.drive].init_failure_reason != FAIL_NONE; };

    return ask() || (!has_failed() && ask()) || (!has_failed() && commands.iop_error() != IOP_COMMAND_TIMEOUT && ask());
}

bool start_motor(const drive_commands &commands)
{
    u32 timeout_s = START_TIMEOUT_S;
    for (unsigned attempt = 1;; attempt++) {
        if (!status_failed(commands.start_unit(false, timeout_s)) || commands.started_with_medium_error())
            return true;
        if (attempt == START_ATTEMPTS || (pal_device(commands.drive).DevState & DEV_REMOVED) ||
            drive_params[commands.drive].init_failure_reason != FAIL_NONE)
            return false;

        timeout_s = commands.iop_error() == IOP_COMMAND_TIMEOUT ? START_AGAIN_TIMEOUT_S : START_TIMEOUT_S;
        OS_sleep(START_PAUSE_TICKS);
    }
}

// Returns why the device doesn't run, or FAIL_NONE.
failure_reason start_device(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];

    // The command takes the unit attention that the device has had since it was switched on.
    (void)commands.send(SCSI_TEST_UNIT_READY);

    const bool answered = answers_request_sense(commands);
    if (answered && params.inquiry_data.peripheral != SCSI_TYPE_DISK)
        params.non_disk_device_present = 1;
    if (params.non_disk_device_present)
        return FAIL_NONE;

    if (!answered && commands.iop_error() != IOP_DATA_OVERRUN && commands.iop_error() != IOP_DATA_UNDERRUN)
        return FAIL_REQUEST_SENSE_AT_HOT_PLUG;
    return start_motor(commands) ? FAIL_NONE : FAIL_SPIN_UP_AT_HOT_PLUG;
}

void set_up_started_disk(unsigned drive, logical_request *lreq, void *buffer)
{
    drive_parms &params = drive_params[drive];

    params.drive_present = 1;
    get_drive_params_post_spinup(drive, lreq, buffer);
    params.disk_has_RIS_present =
        params.drive_present && !is_drive_sanitizing(drive) && drive_has_orlan_metadata(drive, lreq, buffer);
    if (!is_device_raid_mode(drive))
        update_hba_raid_offload();
    if (global_ris)
        configure_drive_cache(drive, buffer);
}

// The drives of an enclosure that is itself only arriving are announced with it.
bool arrives_with_its_enclosure(unsigned drive)
{
    const u8 box = drive_params[drive].box_index;
    return !is_in_server(drive) && box < MAX_BOXES && !sas_enclosure[box].present &&
           (sas_enclosure[box].flags & BOX_IO_MODULE_CHANGE_PENDING);
}

// ---- A drive's arrival

void wait_until_settled(unsigned device)
{
    u32 elapsed;
    {
        interrupts_off lock;
        elapsed = OS_time_get() - pal_device(device).Time;
    }
    if (elapsed < SETTLE_TICKS)
        OS_sleep(SETTLE_TICKS - elapsed);
}

void enter_into_bay(unsigned drive)
{
    drive_parms &params = drive_params[drive];

    if (!is_in_server(drive) || (params.box_index != NO_BOX && server_bays_use_ses())) {
        if (!zoning_is_on())
            ses_update_enclosure_drive_presentmap(drive, ENCLOSURE_DEVICE_ADDED);
    } else if (backplane_of_drive(drive)) {
        i2c_update_enclosure_drive_presentmap(drive, ENCLOSURE_DEVICE_ADDED);
    } else {
        // Without a backplane to ask, a drive's bay follows from its phy.
        if (params.box_index != NO_BOX || drive_direct_attached(drive))
            params.phys_bay_in_box = static_cast<u8>(drive + 1);
        params.box_index = NO_BOX;
        params.drive_installed = 1;
    }
}

// Returns the index that the drive has from now on.
unsigned move_to_own_index(unsigned arrived_at, u8 bay_of_that_index)
{
    interrupts_off lock;

    unsigned drive = PAL_MGR_MoveHotAddedDevToPersistentPos(arrived_at);
    if (zoning_is_on() && !board_is_merlo_mezz() && drive < PALMGR.MaxDrivesOnCtlr)
        drive = search_for_missing_drive_replacement(drive, bay_of_that_index);

    if (drive != arrived_at) {
        drive_params[arrived_at].phys_bay_in_box = bay_of_that_index;
        drive_params[arrived_at].drive_installed = 0;
        sanitize_drive_params_entry(arrived_at, false);
        hot_plug_spinup_drive = drive;
    }
    return drive;
}

void count_insertion_into_bay(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const u8 box_index = params.box_index;
    const u8 bay = params.phys_bay_in_box;
    if (bay == 0 || box_index == NO_BOX)
        return;
    if (box_index >= MAX_BOXES) {
        sob_alert("invalid box index (%u) for D%03u added to bay %u\n", box_index, drive, bay);
        return;
    }

    interrupts_off lock;
    const box_record &box = sas_enclosure[box_index];
    const u16 slot = is_in_server(drive) ? bay : params.ses_array_elem_index.get();
    if (box.present && box.bay_hotplug_cnt && slot >= 1 && slot <= box.bay_count)
        box.bay_hotplug_cnt[slot - 1]++;
}

// A disk that comes back in another member's bay is not taken for that one's replacement while its own volume is down
// without it: the next start finds it wherever it is, as long as it has its own record.
void leave_misplaced_member_alone(unsigned drive)
{
    interrupts_off lock;
    const u32 places = configured(drive) ? indexes_of_disk(drive) : 0;
    if (places & drive_bit(drive))
        return;
    for (unsigned unit : units_in_use()) {
        const u32 missed = places & drives_where([unit](unsigned index) {
                               return drive_in_unit(index, unit) || drive_in_old_unit(index, unit);
                           });
        if (missed != 0 && unit_cfg(unit)->volume_state == VOL_FAILED) {
            UART_Print(0, "D%03u is left alone, because U%02u needs it as D%03u\n", drive, unit, *bits_in(missed));
            drives_left_alone |= drive_bit(drive);
            return;
        }
    }
}

// If the disk's place has been given to another one meanwhile, or it has gone on without the others, only its own
// record tells which volume needs it.
void leave_displaced_member_alone(unsigned drive)
{
    if (!configured(drive) || !drive_params[drive].disk_has_RIS_present || (drives_left_alone & drive_bit(drive)))
        return;
    for (unsigned unit : bits_in(units_that_miss(drive, hot_request, hot_logical))) {
        interrupts_off lock;
        UART_Print(0, "D%03u is left alone, because U%02u may need what is on it\n", drive, unit);
        drives_left_alone |= drive_bit(drive);
        sldd[unit].awaits_start_with |= drive_bit(drive);
    }
}

void take_disk_into_service(unsigned drive)
{
    note_carrier(drive);
    leave_misplaced_member_alone(drive);
    leave_displaced_member_alone(drive);
    update_dev_tbl_in_ris(drive);
    count_insertion_into_bay(drive);
    drive_params[drive].hot_plugs++;
    possibly_kc_drive.set(drive, pal_device(drive).DeviceType == PAL_DEV_SATA);
    drives_with_unread_copies.add(drive);

    if (drive_params[drive].drive_present)
        read_hot_plugged_mp_data(drive, hot_request, hot_logical);
    if (configured(drive) && !is_drive_sanitizing(drive) && !(drives_left_alone & drive_bit(drive)))
        insert_configured_drive_into_ris(drive, hot_request, hot_plug_buffer);
    keep_erased_disk_offline(drive);
    check_device_fw_update_needed(drive);
}

// Identifies the device and finds its bay. Returns its final index.
unsigned place_end_device(unsigned arrived_at)
{
    const u8 bay = drive_params[arrived_at].phys_bay_in_box;
    get_drive_params_pre_spinup(arrived_at, hot_logical, hot_plug_buffer);
    drive_params[arrived_at].phys_bay_in_box = 0;
    take_box_of_expander(arrived_at);
    if (is_disk_bay_device(arrived_at))
        enter_into_bay(arrived_at);
    else
        drive_params[arrived_at].drive_installed = 0;

    const unsigned drive = move_to_own_index(arrived_at, bay);

    // In a zoned enclosure the phy was hidden until now, and with it the bay.
    const pal_dev_path_info &path = active_path(pal_device(drive));
    if (zoning_is_on() && is_disk_bay_device(drive)) {
        PAL_CO_GetExpanderParams(path.ParentDevIndex);
        ses_update_enclosure_drive_presentmap(drive, ENCLOSURE_DEVICE_ADDED);
    }
    return drive;
}

void handle_drive_hot_plug(unsigned arrived_at)
{
    // From here on the bay is not to show fault: neither for this drive, nor still for one that had no link.
    hot_plug_spinup_drive = arrived_at;
    update_drive_leds(arrived_at);
    wait_until_settled(arrived_at);
    const unsigned drive = place_end_device(arrived_at);
    drive_parms &params = drive_params[drive];
    if (is_ssp_initiator_mode()) {
        hot_plug_spinup_drive = MAX_DRIVES;
        _log_event(EVENT_DRIVE_INSERTED, drive, 0, 0, drive_bay_word(drive));
        return;
    }

    const u8 type = params.inquiry_data.peripheral;
    if (params.init_failure_reason == FAIL_NONE &&
        (type == SCSI_TYPE_DISK || type == SCSI_TYPE_TAPE || type == SCSI_TYPE_OPTICAL))
        restart_drive(drive, hot_plug_buffer);

    if (params.drive_present || is_drive_sanitizing(drive)) {
        take_disk_into_service(drive);
    } else if (params.non_disk_device_present) {
        params.hot_plugs++;
        if (configured(drive))
            fail_drive(drive, nullptr, FAIL_NOT_A_DISK);
    }

    params.hot_added = 1;
    hot_plug_spinup_drive = MAX_DRIVES;
    update_drive_leds(drive);
    drive_bandwidth_start(drive);
}

// ---- Removal

void take_out_of_bay(unsigned drive)
{
    drive_parms &params = drive_params[drive];

    if (!is_in_server(drive) || (params.box_index != NO_BOX && server_bays_use_ses()))
        ses_update_enclosure_drive_presentmap(drive, ENCLOSURE_DEVICE_REMOVED);
    else if (backplane_of_drive(drive))
        i2c_update_enclosure_drive_presentmap(drive, ENCLOSURE_DEVICE_REMOVED);
    else
        params.drive_installed = 0;
}

void forget_key_names(drive_parms &params)
{
    interrupts_off lock;
    memset(params.drive_key_name, 0, sizeof(params.drive_key_name));
    memset(params.short_drive_key_name, 0, sizeof(params.short_drive_key_name));
}

// ---- Back into the volumes

void mark_for_rebuild(const returning_drive &it, unsigned unit)
{
    const unsigned drive = it.drive;
    const bool member = drive_in_unit(drive, unit);
    const bool spare = spare_for_unit(drive, unit);
    const bool old_member = drive_in_old_unit(drive, unit);
    if (!member && !spare && !old_member)
        return;

    // A unit that waits for its expansion is rebuilt in the layout that it still lies in.
    if (old_member)
        unit_old_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);

    logical_data *volume = unit_cfg(unit);
    if (drive_being_rebuilt(drive))
        volume->set_volume_state(VOL_NEEDS_REBUILD);
    if (member || spare)
        volume->set_member_state(drive, state_on_return(unit, drive, it.holds[unit]));
    if (member && (volume->volume_state == VOL_RPI_ONGOING || volume->volume_state == VOL_RPI_PENDING))
        (void)RPI_add_drive(drive, unit);  // it would only repeat the state tested above
    update_logical_unit_state(unit);

    if (spare && (volume->more_unit_flags & UNIT_ROAMING_SPARES))
        activate_roaming_spare(unit);
    else if (spare)
        activate_spare(unit);
}

}  // namespace

void hot_plug_init()
{
    xrram_desc *never_freed;
    hot_plug_buffer = XRRAM_Alloc(HOT_PLUG_BUFFER_SECTORS, &never_freed);
    hot_logical = alloc_logical_request();
    hot_request = get_physical_from_logical(hot_logical);
}

void handle_device_hot_plug(unsigned device)
{
    drive_params[device].drive_spin_state = DRIVE_SPINNING;
    if (is_expander(pal_device(device)))
        handle_expander_hot_plug(device);
    else if (pal_device(device).DeviceType == PAL_DEV_SES)
        handle_sep_hot_plug(device);
    else
        handle_drive_hot_plug(device);
}

void handle_device_hot_removal(unsigned device, unsigned path)
{
    PALDeviceInfo &entry = pal_device(device);
    drive_parms &params = drive_params[device];
    const bool was_other_device = params.non_disk_device_present;

    erase_clear_sanitize_params(device);
    if (tape_drive_present(device)) {
        _log_event(EVENT_DEVICE_REMOVED, device, 0, 0, params.phys_bay_in_box);
    } else if (is_sas_or_sata(entry)) {
        entry.Flags &= ~DEV_FLAG_CLEARED_ON_REMOVAL;
        log_drive_event(EVENT_DRIVE_REMOVED, device);
    } else if (is_expander(entry)) {
        PAL_API_SavePersistentExpInfo(device);
        if (params.box_index < MAX_BOXES)
            take_expander_out_of_box(device, path, params.box_index);
    }

    if (device_is_present(device)) {
        fail_drive(device, nullptr, FAIL_HOT_REMOVED);
        forget_key_names(params);
    }

    if (entry.DeviceType == PAL_DEV_SES) {
        ses_handle_sep_enclosure_hotplug(device, ENCLOSURE_DEVICE_REMOVED);
    } else if (!was_other_device) {
        mp_add(device, MP_HOT_PLUGS, 1);
        if (is_sas_or_sata(entry))
            take_out_of_bay(device);
    }

    update_drive_leds(device);
    drive_removal_update_bandwidth(device);
    device_info_remove_sub_component_info_message(device);
}

u8 handle_device_path_hot_removal(pal_evt *event)
{
    u32 device;
    const u8 path = PAL_API_DevHandleToPath(event->Handle, event->RootIndex, &device);
    event->EventSpecific.path = {drive_bay_word(device), device, path};
    PALMGR.Flags |= PALMGR_PATHS_CHANGED;
    return path;
}

void handle_device_bae(pal_evt *)
{
    if (is_certification_mode())
        UART_Print(0, "BAE occurred\n");
    mp_status |= MP_STATUS_BROADCAST_EVENT;
}

// Requests for a drive that has left wait while hot-plug events are held, and keep their memory. If the Parse task ran
// out of memory it couldn't even take the command that ends the hold, so the drive is failed after MISSED_LIMIT_S.
void fail_drives_missed_too_long()
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const bool missed = disable_hot_plug_events && drive_params[drive].drive_present &&
                            (pal_device(drive).DevState & DEV_REMOVED) && pdd[drive].pdd_queued != 0;
        seconds_missed[drive] = missed ? seconds_missed[drive] + 1 : 0;
        if (seconds_missed[drive] > MISSED_LIMIT_S)
            fail_drive(drive, nullptr, FAIL_HOT_REMOVED);
    }
}

void restart_drive(unsigned drive, void *buffer)
{
    logical_request *lreq = current_task_id() == TASK_PAL_EVENT ? hot_logical : get_thread_logical();
    const drive_commands commands(drive, lreq, buffer);
    drive_parms &params = drive_params[drive];

    drive_led_initialize(drive);
    const failure_reason reason = start_device(commands);
    if (reason == FAIL_NONE) {
        // Assume a record until the drive has been read: on a connector in mixed mode it is then treated as a RAID
        // drive, with its write cache off.
        params.disk_has_RIS_present = 1;
        if (!params.non_disk_device_present)
            set_up_started_disk(drive, lreq, buffer);
    } else if (params.init_failure_reason == FAIL_NONE) {
        params.init_failure_reason = reason;
    }

    if (params.non_disk_device_present)
        _log_event(EVENT_DEVICE_INSERTED, drive, 0, 0, params.phys_bay_in_box);
    else if (!arrives_with_its_enclosure(drive))
        log_drive_event(EVENT_DRIVE_INSERTED, drive);

    if (!device_is_present(drive))
        fail_drive(drive, commands.physical, params.init_failure_reason);
}

void insert_configured_drive_into_ris(unsigned drive, preq_struct *preq, void *buffer)
{
    u64 blocks_needed;
    if (!valid_replacement_type(drive))
        fail_drive(drive, preq, FAIL_WRONG_TYPE_AT_HOT_PLUG);
    else if (!valid_replacement_size(drive, &blocks_needed) &&
             status_failed(set_drive_capacity(drive, blocks_needed, preq, buffer)))
        fail_drive(drive, preq, FAIL_TOO_SMALL_AT_HOT_PLUG);

    if (!global_ris || !drive_params[drive].drive_present ||
        global_ris->array_config.drive_status[drive] != DRIVE_STATUS_MISSING)
        return;

    fail_outstanding_drive_requests(drive);
    global_ris->array_config.remap_data.remapped_blocks[drive] = 0;
    if (device_path_count(drive) == 1)
        PALMGR.Flags |= PALMGR_PATHS_CHANGED;

    logical_request *lreq = current_task_id() == TASK_PAL_EVENT ? hot_logical : get_thread_logical();
    const returning_drive it = examine_record(drive, preq, lreq);
    {
        interrupts_off lock;
        for (unsigned unit = 0; unit < MAX_UNITS; unit++)
            mark_for_rebuild(it, unit);
    }

    update_drive_leds_in_background();
    save_ris();
    rebuild_needed = 1;
}

}  // namespace tarvo
