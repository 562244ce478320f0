// Takes a drive out of service, and what leads up to that or undoes it.
#include "firmware/volumes/raid/state/fail_drive.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/core/drive_error_report.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/drive/failed_drive_record.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/identify/tape.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/ses/ses_hot_plug.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

shared<u8> dst_running[MAX_DRIVES];
shared<u32> dst_start_time[MAX_DRIVES];

namespace {

constexpr u8 BACKGROUND_SHORT_SELF_TEST = 0x20;

void print_failed_request(unsigned drive, const preq_struct *failed)
{
    const auto print_value = [](const char *label, u8 value) {
        UART_Print(0, "%s : 0x%X - %u\n", label, value, value);
    };
    const sense_info sense = get_sense_info(failed);

    interrupts_off lock;
    UART_Print(0, "Drive serial number .. : %16.40s\n", drive_params[drive].serial_number);
    UART_Print(0, "Drive CDB ............ :");
    for (const u8 byte : failed->cdb)
        UART_Print(0, " 0x%X", byte);
    UART_Print(0, "\n");
    print_value("Sense code ...........", sense.asc);
    print_value("Sense key ............", sense.key);
    print_value("Sense fru code .......", failed->sense.iop_sense_fru_code);
    print_value("Sense qualifier ......", sense.ascq);
    print_value("Sense product unique .", failed->sense.iop_sense_product_unique);
}

void fail_enclosure_processor(unsigned device)
{
    const unsigned box = drive_params[device].box_index;
    if (box < MAX_BOXES) {
        if (sas_enclosure[box].protocol == BOX_SES)
            ses_handle_sep_enclosure_hotplug(device, ENCLOSURE_DEVICE_FAILED);
        return;
    }

    // The processor of a switch belongs to no box.
    const unsigned parent = active_path(pal_device(device)).ParentDevIndex;
    if (parent >= MAX_DRIVES || !(pal_device(parent).Flags & DEV_FLAG_SWITCH_EXPANDER))
        sob_warning("Fail device: SEP box number exceeded maximum box=%u\n", box);
}

void mark_absent(unsigned drive, failure_reason reason)
{
    drive_parms &parms = drive_params[drive];
    if (parms.drive_present) {
        log_drive_event(EVENT_DRIVE_FAILED, drive, reason);
        save_vexal_carrier_tray_data(drive, reason, TRAY_SAVE_FAILURE);
        parms.drive_present = 0;
        parms.offline = FAIL_NONE;
        erase_abort(ANY_UNIT, drive, ERASE_DRIVE_FAILED);
    } else if (tape_drive_present(drive)) {
        clear_tape_drive_params(drive);
    } else if (parms.non_disk_device_present.exchange(0) && pal_device(drive).DeviceType == PAL_DEV_SES) {
        fail_enclosure_processor(drive);
    }
}

void ask_for_spares(unsigned drive)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (drive_in_unit(drive, unit))
            activate_spare_needed(unit);
}

// Returns whether the drive was a member or spare of any volume. Each volume's state is updated right after its
// member's: a write to a MEMBER_FAILED drive counts as done unless the volume is VOL_FAILED, so a late update would
// acknowledge data that is nowhere.
bool fail_in_record(unsigned drive, failure_reason reason)
{
    assert_interrupts_off();
    clear_dev_entry_in_ris(drive);
    dormant_drive_left(drive);
    drive_was_configured.remove(drive);
    drives_left_alone &= ~drive_bit(drive);
    global_ris->array_config.drive_failure_reason[drive] = reason;
    rebuild_forget_progress(drive, nullptr);

    bool touched = false;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const bool belongs =
            drive_in_unit(drive, unit) || spare_for_unit(drive, unit) || drive_in_old_unit(drive, unit);
        if (belongs)
            require_save_before_writes(unit);
        note_departure(unit, drive);
        unit_cfg(unit)->set_member_state(drive, MEMBER_FAILED);
        unit_old_cfg(unit)->set_member_state(drive, MEMBER_FAILED);
        if (belongs && unit_cfg(unit)->volume_state != VOL_LOOSE_CABLE)
            update_logical_unit_state(unit);
        touched |= belongs;
    }
    return touched;
}

// Certification wants to see what a drive does after its failure, so it stays on line.
bool certification_keeps(unsigned drive, failure_reason reason)
{
    if (!is_certification_mode() || reason == FAIL_HOT_REMOVED || (pal_device(drive).DevState & DEV_REMOVED))
        return false;

    UART_Print(0, "HD_CERT: D%03u overriding failure reason 0x%02X\n", drive, reason);
    drive_params[drive].drive_present = 1;
    drive_params[drive].init_failure_reason = FAIL_NONE;
    return true;
}

bool start_self_test(unsigned drive, failure_reason reason, logical_request *lreq, preq_struct *preq)
{
    if (pal_device(drive).DeviceType > PAL_DEV_SAS || dst_running[drive])
        return false;
    if (status_failed(save_failed_drive_acl_data(drive, reason)) || reason == FAIL_WITHOUT_SELF_TEST ||
        !(drive_params[drive].supported_log_page_flags & HAS_LOG_SELF_TEST))
        return false;
    if (status_failed(internal_command_wait({.op = op::send_diagnostic(BACKGROUND_SHORT_SELF_TEST),
                                             .drive = static_cast<u16>(drive),
                                             .logical = lreq,
                                             .physical = preq})))
        return false;

    dst_start_time[drive] = OS_time_get();
    dst_running[drive] = 1;
    return true;
}

// Returns whether the port layer should refuse the drive from now on.
bool examine_for_certification(unsigned drive, const preq_struct *failed, failure_reason reason)
{
    logical_request *lreq = get_thread_logical();
    preq_struct *preq = lreq->physical;
    if (preq != failed)
        copy_physical_request(get_physical_from_logical(lreq), failed);

    const bool testing = start_self_test(drive, reason, lreq, preq);
    if (!testing)
        stop_failing_drive(drive, lreq, preq);
    finished_with_physical(lreq);
    return !testing && is_device_raid_mode(drive);
}

void close_device(unsigned drive, const preq_struct *failed, failure_reason reason)
{
    if (certification_keeps(drive, reason) && failed && !is_ssp_initiator_mode() && may_wait_for_drives() &&
        !examine_for_certification(drive, failed, reason))
        return;
    pal_device(drive).DevState |= DEV_FAILED;

    // The drive's requests have been ended, but others may have been queued since. With DEV_FAILED set they are refused
    // once the queue moves; otherwise they would wait for ever.
    interrupts_on unlocked;
    restart_device(drive);
}

bool serves_alone(const logical_data *volume, unsigned drive)
{
    const unsigned spare = volume->spare_map[drive];
    return spare == drive || volume->drive_state[spare] != MEMBER_OK;
}

}  // namespace

void fail_drive(unsigned drive, preq_struct *failed, failure_reason reason)
{
    if (drive >= MAX_DRIVES) {
        sob_alert("\n");
        UART_Print(0, "Fail device: Invalid drive number D%03u\n", drive);
        return;
    }
    if (failed && verbose_drive_failure)
        print_failed_request(drive, failed);
    if (reason == FAIL_NONE) {
        sob_alert("\n");
        UART_Print(0, "Fail device: Caller did not specify failure reason!\n");
        reason = FAIL_UNSPECIFIED;
    }
    if (IoPathVars.diags_options & DIAGS_NEVER_FAIL_DRIVES)
        return;

    sob_alert("\n");
    UART_Print(0, "Fail device: D%03u PR=0x%08lx - reason code 0x%X \n", drive, address_of(failed), reason);

    // Mark the drive failed in the volumes before its outstanding requests are ended. Otherwise their recovery would
    // send them to the same drive again. And no save may find the drive absent while a volume still counts on it: that
    // would take the save for done.
    interrupts_off lock;
    mark_absent(drive, reason);
    drive_params[drive].init_failure_reason = reason;
    const bool touched = global_ris && fail_in_record(drive, reason);
    fail_outstanding_drive_requests(drive);
    delete_all_media_errors(drive);
    close_device(drive, failed, reason);

    if (touched) {
        // A spare that failed is no longer in the volumes that it has just left, but these have asked for another.
        ask_for_spares(drive);
        RPI_remove_drive(ANY_UNIT);
        if (ris_load_complete)
            save_ris();
        update_drive_leds_in_background();
    }
    update_drive_leds(drive);
}

void predictive_fail_drive(unsigned drive)
{
    assert_task_context();
    if (drive >= MAX_DRIVES) {
        sob_alert("\n");
        UART_Print(0, "Predictive fail device: Invalid drive number D%03u\n", drive);
        return;
    }
    if (global_ris && (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_FAIL_ON_PREDICTION)) {
        fail_drive(drive, nullptr, FAIL_PREDICTED);
        return;
    }
    drive_parms &parms = drive_params[drive];
    if (!parms.drive_present || parms.predictive_failure_logged.exchange(1))
        return;

    sob_alert("\n");
    UART_Print(0, "Predictive fail device: D%03u\n", drive);
    log_drive_event(EVENT_DRIVE_FAILURE_PREDICTED, drive, FAIL_PREDICTED);
    ask_for_spares(drive);
    if (ris_load_complete)
        save_ris();
    update_drive_leds_in_background();

    if (parms.predictive_failure_save_tray_data.exchange(0))
        save_vexal_carrier_tray_data(drive, FAIL_NONE, TRAY_SAVE_PREDICTED_FAILURE);
}

bool can_mark_drive_failed(unsigned drive)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (drive_in_old_unit(drive, unit)) {
            const logical_data *volume = unit_old_cfg(unit);
            const bool being_replaced = volume->spare_map[drive] != drive;
            if (serves_alone(volume, drive) && (being_replaced || volume->drive_state[drive] == MEMBER_OK))
                return false;
        } else if (drive_in_unit(drive, unit)) {
            const logical_data *volume = unit_cfg(unit);
            if (serves_alone(volume, drive) && volume->drive_state[drive] == MEMBER_OK)
                return false;
        }
    }
    return true;
}

void stop_failing_drive(unsigned drive, logical_request *lreq, preq_struct *preq)
{
    assert_task_context();
    // The drive is given up whether it stops or not.
    (void)internal_command_wait(
        {.op = op::stop_unit(), .drive = static_cast<u16>(drive), .logical = lreq, .physical = preq});
}

}  // namespace tarvo
