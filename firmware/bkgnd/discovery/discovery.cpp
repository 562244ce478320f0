// Scans the ports, then resets, probes, starts and identifies each device, and decides whether the back end may run.
#include "firmware/bkgnd/discovery/discovery.h"

#include "firmware/base/bit_set.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/board/pci_link.h"
#include "firmware/board/nvram/bootstrap_nvram.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/cache/restart.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/queue_drive_request.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/drive/drive_bandwidth.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/expander.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/identify.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/drives/encl/cabling.h"
#include "firmware/drives/encl/enclosures.h"
#include "firmware/drives/encl/led_state.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

#include <cstring>

namespace tarvo {

shared<u8> dual_domain_supported;
shared<bool> shelves_supported;

namespace {

// The power supply bears two motors starting at once.
constexpr unsigned SPIN_UP_GROUP = 2;
constexpr u32 SPIN_UP_STAGGER_TICKS = 200;

constexpr u32 PROBE_INQUIRY_BYTES = 4;
constexpr u32 PROBE_SENSE_BYTES = 20;

shared<bool> invalid_dual_domain_detected;

// A bit for each drive.
using drive_set = u32;

// But for those in `staying`. The drives in `serving` are present until they have been probed, or their volumes would
// count them as lost.
void forget_devices(drive_set staying = 0, drive_set serving = 0)
{
    PAL_MGR_Init(&PALMGR_init, staying);
    clear_sas_enclosures();
    for (const unsigned drive : bits_in(~staying)) {
        if (!(serving >> drive & 1))
            drive_params[drive].drive_present = 0;
        sanitize_drive_params_entry(drive, false);
        device_info_remove_sub_component_info_message(drive);
    }
}

// An entry that waits to be moved is left to the hot-plug code.
bool is_settled(unsigned device)
{
    interrupts_off lock;
    return pal_device(device).DevPresStatus && !pal_device(device).PersistPosBusy;
}

bool did_not_answer(const drive_commands &commands)
{
    return commands.iop_error() == IOP_SELECTION_TIMEOUT || commands.iop_error() == IOP_COMMAND_TIMEOUT;
}

// A reply that is shorter than what was asked for is still a reply.
bool replied(const drive_commands &commands, request_status status)
{
    return status_succeeded(status) || commands.iop_error() == IOP_DATA_UNDERRUN;
}

// ---- Resets, which end whatever another initiator has left behind on a shared drive

bool needs_reset(const drive_commands &commands)
{
    if (status_failed(commands.send(SCSI_TEST_UNIT_READY))) {
        const sense_info sense = commands.sense();
        if (erase_kcq_sanitize_in_progress(sense.key, sense.asc, sense.ascq))
            return false;
    }

    const request_status status = commands.fetch(SCSI_INQUIRY, PROBE_INQUIRY_BYTES);
    return !replied(commands, status) || did_not_answer(commands) || commands.buffer[0] == SCSI_TYPE_DISK;
}

void reset_devices(drive_set devices, void *buffer)
{
    UART_Print(0, "Reset individual devices...\n");
    for (const unsigned device : bits_in(devices)) {
        if (!is_settled(device) || !is_sas_or_sata(pal_device(device)) ||
            !needs_reset(drive_commands(device, get_thread_logical(), buffer)))
            continue;

        if (get_connector_mode_for_device(device) != CTRLR_MODE_RAID) {
            if (PAL_API_DeviceITNexusReset(device, PAL_ACTIVE_PATH) != PAL_SUCCESS)
                UART_Print(0, "D%03u ATS_TMF failed\n", device);
        } else if (PAL_API_ResetDevice(device, PAL_ACTIVE_PATH) != PAL_SUCCESS) {
            UART_Print(0, "D%03u reset failed\n", device);
        }
    }
}

// ---- The probe

void mark_absent(drive_parms &params)
{
    params.drive_present = 0;
    params.non_disk_device_present = 0;
}

bool answers_probe(const drive_commands &commands)
{
    drive_parms &params = drive_params[commands.drive];

    // A device that has lost the command has been reset for that, and answers the next.
    if (status_failed(commands.send(SCSI_TEST_UNIT_READY, 0, retry::once)) && did_not_answer(commands)) {
        if (pal_device(commands.drive).DeviceType == PAL_DEV_SES)
            _log_event(EVENT_MANAGEMENT_MODULE_FAILED, commands.drive);
        mark_absent(params);
    }
    if (commands.iop_error() == IOP_NOT_SENT) {
        params.init_failure_reason = FAIL_REQUEST_REFUSED;
        mark_absent(params);
    }

    if (replied(commands, commands.fetch(SCSI_REQUEST_SENSE, PROBE_SENSE_BYTES)))
        return true;
    if (params.init_failure_reason == FAIL_NONE) {
        if (commands.iop_error() != IOP_SELECTION_TIMEOUT &&
            replied(commands, commands.fetch(SCSI_REQUEST_SENSE, PROBE_SENSE_BYTES)))
            return true;
        params.init_failure_reason = FAIL_REQUEST_SENSE_AT_START;
    }
    mark_absent(params);
    return false;
}

void probe_device(unsigned device, void *buffer)
{
    drive_parms &params = drive_params[device];
    const u8 type = pal_device(device).DeviceType;

    const bool speaks_scsi = type != PAL_DEV_EXP && type != PAL_DEV_SGPIO;
    const bool is_drive = speaks_scsi && type != PAL_DEV_SES;
    params.drive_present = is_drive;
    params.non_disk_device_present = !is_drive;
    drive_led_initialize(device);
    params.init_failure_reason = FAIL_NONE;
    if (!speaks_scsi || (is_ssp_initiator_mode() && type != PAL_DEV_SES && type != PAL_DEV_CNTRL))
        return;

    if (is_certification_rescan() || answers_probe(drive_commands(device, get_thread_logical(), buffer)))
        get_drive_params_pre_spinup(device, get_thread_logical(), buffer);
}

void probe_devices(drive_set devices, void *buffer)
{
    for (const unsigned device : bits_in(devices)) {
        {
            interrupts_off lock;
            PALMGR.POSTCompletedDevIndices++;
        }
        if (is_settled(device))
            probe_device(device, buffer);
        else
            drive_params[device].drive_present = 0;
    }
}

// ---- Spin-up

drive_set find_stopped_drives(drive_set drives)
{
    drive_set stopped = 0;
    for (const unsigned drive : bits_in(drives)) {
        if (!drive_params[drive].drive_present)
            continue;
        const drive_commands commands(drive, get_thread_logical());
        if (status_failed(commands.send(SCSI_TEST_UNIT_READY)) && commands.sense().key == SENSE_NOT_READY &&
            commands.sense().asc == ASC_NOT_READY)
            stopped |= 1u << drive;
    }
    return stopped;
}

// Returns those that have taken the command.
drive_set start_drives(drive_set drives)
{
    drive_set starting = 0;
    unsigned sent = 0;
    for (const unsigned drive : bits_in(drives)) {
        if (sent != 0 && sent % SPIN_UP_GROUP == 0)
            OS_sleep(SPIN_UP_STAGGER_TICKS);
        sent++;

        const drive_commands commands(drive, get_thread_logical());
        if (status_succeeded(commands.send(op::start_unit(true)))) {
            starting |= 1u << drive;
        } else {
            drive_refuse(drive, FAIL_SPIN_UP_AT_START);
            sob_alert("Drive D%03u failed to respond to spinup command, failing...\n", drive);
        }
    }
    return starting;
}

void release_held_drives(drive_set drives, void *buffer)
{
    for (const unsigned drive : bits_in(drives)) {
        if (spin_up_is_stuck(drive, nullptr, get_thread_logical(), buffer)) {
            UART_Print(0, "Sending LINK Reset to drive that has NOTIFY ENABLE SPINUP stuck. D%03u\n", drive);
            // The drive is asked again later, whether or not the reset got through.
            (void)SendSmpPhyControlLinkReset(drive, get_thread_logical(), buffer);
        }
    }
}

drive_set not_yet_ready(drive_set drives)
{
    drive_set waiting = 0;
    for (const unsigned drive : bits_in(drives))
        if (drive_params[drive].drive_present && status_failed(test_unit_ready(drive, nullptr)))
            waiting |= 1u << drive;
    return waiting;
}

void wait_until_ready(drive_set waiting)
{
    const u32 start = OS_time_get();
    while ((waiting = not_yet_ready(waiting)) != 0 && OS_time_get() - start < SPIN_UP_LIMIT_TICKS)
        OS_sleep(SPIN_UP_POLL_TICKS);

    UART_Print(0, "Total TUR time taken = %ums\n", (OS_time_get() - start) * MS_PER_TICK);
    for (const unsigned drive : bits_in(waiting)) {
        drive_refuse(drive, FAIL_SPIN_UP_AT_START);
        sob_alert("Drive D%03u failed to complete spinup\n", drive);
    }
}

void spin_up_and_identify(drive_set drives, void *buffer)
{
    const drive_set starting = start_drives(find_stopped_drives(drives));
    release_held_drives(starting, buffer);
    wait_until_ready(starting);

    for (const unsigned drive : bits_in(drives))
        if (drive_params[drive].drive_present)
            get_drive_params_post_spinup(drive, get_thread_logical(), buffer);
}

void examine(drive_set devices)
{
    // The buffer is from SHRAM, because host writes that wait for this scan may hold all of XRRAM.
    const owned_buffer buffer = SHRAM_buffer(IDENTIFY_BUFFER_SECTORS * BLOCK_BYTES);
    const bool drives_may_be_shared = !IoPathVars.all_connectors_raid || (PALMGR.Flags & PALMGR_ZONING);

    if (drives_may_be_shared && !is_ssp_initiator_mode())
        reset_devices(devices, buffer);
    probe_devices(devices, buffer);
    if (!is_ssp_initiator_mode() && !is_certification_rescan())
        spin_up_and_identify(devices, buffer);
}

// False when the ports could not be scanned.
bool find_and_examine_devices(drive_set staying = 0, drive_set serving = 0)
{
    forget_devices(staying, serving);
    if (PAL_API_ScanDevices() != PAL_SUCCESS)
        return false;
    examine(~staying);
    return true;
}

// ---- A later scan, which follows a time in which removals were not reported

// The drives that the volumes rely on.
struct drive_roster {
    drive_set staying;  // their links have never dropped, so they can't have been exchanged
    drive_set serving;  // the others
    char serial_number[MAX_DRIVES][sizeof(drive_parms::serial_number)];
};

// Only an AHCI port leaves a disk that is still in the table out of its report.
bool has_stayed(const PALDeviceInfo &device)
{
    return device.DeviceType == PAL_DEV_SATA && device.Flags & DEV_FLAG_DIRECT_ATTACHED &&
           !device.DevState.has(DEV_REMOVED | DEV_FROZEN | DEV_FAILED);
}

drive_roster take_roster()
{
    drive_roster roster = {};
    interrupts_off lock;
    for (unsigned drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        if (!drive_params[drive].drive_present || !configured(drive))
            continue;
        if (has_stayed(pal_device(drive))) {
            roster.staying |= 1u << drive;
            continue;
        }
        roster.serving |= 1u << drive;
        memcpy(roster.serial_number[drive], drive_params[drive].serial_number, sizeof(roster.serial_number[drive]));
    }
    return roster;
}

bool is_found_again(const drive_roster &roster, unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    interrupts_off lock;
    return params.drive_present &&
           memcmp(roster.serial_number[drive], params.serial_number, sizeof(params.serial_number)) == 0;
}

// Fails each serving drive that the scan didn't find in its place. Otherwise requests for a drive that has gone would
// wait for ever, and another disk in its bay would be read as if it held the volume's data.
void fail_drives_not_found_again(const drive_roster &roster)
{
    for (const unsigned drive : bits_in(roster.serving)) {
        const failure_reason reason = drive_params[drive].init_failure_reason;
        if (!is_found_again(roster, drive))
            fail_drive(drive, nullptr, reason != FAIL_NONE ? reason : FAIL_HOT_REMOVED);
    }

    // The background task may be waiting for a shelf that has gone.
    for (unsigned device = PALMGR.ExpInfoStartIndex; device <= PAL_TOP_MGMT_INDEX; device++)
        if (!pal_device(device).DevPresStatus && pdd[device].pdd_queued != 0)
            fail_outstanding_drive_requests(device);
}

// Another disk in a lost member's bay has come while nobody looked, and may replace that member.
void announce_exchanged_disks()
{
    interrupts_off lock;
    for (unsigned drive = 0; global_ris && drive < PALMGR.MaxDrivesOnCtlr; drive++)
        if (pal_device(drive).DevPresStatus && configured(drive) && !is_same_disk(global_ris, drive, drive) &&
            global_ris->array_config.drive_status[drive] == DRIVE_STATUS_MISSING) {
            drive_params[drive].init_failure_reason = FAIL_NONE;
            PAL_MGR_AnnounceDevice(drive);
        }
}

// The scan gives a disk the index of its bay before its serial number is known, so drive I/O is held until the disks
// have been told apart. Members that have never left are neither held nor asked. If the scan fails, the hold stays.
bool examine_devices_again()
{
    const turn_guard turn(drive_identities_in_use);
    const drive_roster roster = take_roster();
    hold_drive_io_for_scan(~roster.staying);
    if (!find_and_examine_devices(roster.staying, roster.serving))
        return false;

    fail_drives_not_found_again(roster);
    release_drive_io_after_scan();
    announce_exchanged_disks();
    return true;
}

// ---- The topology

bool enclosure_processor_found()
{
    for (unsigned device = 0; device < MAX_DRIVES; device++) {
        const drive_parms &params = drive_params[device];
        if (params.non_disk_device_present &&
            (pal_device(device).DeviceType == PAL_DEV_SES || params.inquiry_data.peripheral == SCSI_TYPE_ENCLOSURE))
            return true;
    }
    return false;
}

bool topology_is_supported()
{
    if (shelves_supported) {
        PALMGR.AddnlFlags &= ~PALMGR_EXPANDER_SEEN;
    } else if (enclosure_processor_found() || (PALMGR.AddnlFlags & PALMGR_EXPANDER_SEEN)) {
        PALMGR.AddnlFlags |= PALMGR_EXPANDER_SEEN;
        sob_alert("Disabled all devices because an expander was detected\n\n");
        return false;
    }

    if (!SAS_cabling_is_valid()) {
        sob_alert("Disabled all devices because SAS cabling is invalid\n\n");
        swapped_cables |= IMPORT_INVALID_CABLING;
        return false;
    }
    UART_Print(0, "SAS cabling: OK\n");

    if (!dual_domain_supported && PAL_API_IsDualDomain()) {
        sob_alert("Disabled all devices because dual domain was detected\n\n");
        invalid_dual_domain_detected = true;
        return false;
    }
    return true;
}

void start_back_end()
{
    device_discovery_complete = true;
    check_all_phy_DWORD_errors(nullptr, nullptr);
    phy_map_restore();
    ctrlr_connector_modes_check();
    pci_bandwidth_show();
    phy_bandwidth_show();

    if (!IoPathVars.all_connectors_hba) {
        read_monitor_data_for_all_drives();
        load_config(false);
    }
    if (!is_ssp_initiator_mode()) {
        drive_bandwidth_start_all(false);
        drive_bandwidth_wait(0, true);
        check_all_phy_DWORD_errors(nullptr, nullptr);
    }
    device_info_init();
    if (IoPathVars.all_connectors_hba)
        return;

    cache_init(true);
    retrieve_startup_errors();
}

}  // namespace

void check_for_disabled_discovery()
{
    if (!board_has_compatible_cache_module() || memory_selftest_error || !is_platform_image_good())
        PAL_API_DisableDiscovery(0);
}

bool scan_devices()
{
    assert_task_context();
    discovering_topology = true;
    if (!(device_discovery_complete ? examine_devices_again() : find_and_examine_devices())) {
        discovering_topology = false;
        abort_device_discovery();
        return false;
    }

    if (check_expander_present())
        PAL_CO_GetExpanderParams(PAL_NO_DEVICE);
    initialize_sas_enclosures();
    discovering_topology = false;
    if (save_ris_needed)
        save_ris();

    check_all_phy_DWORD_errors(nullptr, nullptr);
    for (unsigned device = PAL_TOP_MGMT_INDEX; device >= PALMGR.MgmtDevEndIndex; device--)
        device_info_get_sub_component_info_message(device);
    return true;
}

void do_device_discovery()
{
    if (board_requires_host_to_configure_SAS_phys() && PALRoot[0].PhyEnable == 0)
        return;
    if (!scan_devices())
        return;

    if (topology_is_supported())
        start_back_end();
    else
        abort_device_discovery();
}

void abort_device_discovery()
{
    if (PALMGR.PALRootCount != 0)
        PAL_API_ShutdownAdapter(0);
    disable_hot_plug_events = HOT_PLUG_SUSPENDED;
    __mem_free(MEM_LPRAM, global_ris.exchange(nullptr));

    forget_devices();
    disable_all_SAS_phys();
    device_discovery_complete = false;
    set_phy_change_status(0);
}

bool invalid_dual_domain_was_detected()
{
    return invalid_dual_domain_detected;
}

}  // namespace tarvo
