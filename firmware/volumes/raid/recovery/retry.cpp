// What a drive's error calls for: another try, a reset, a spin-up, or the end of the drive.
#include "firmware/volumes/raid/recovery/retry.h"

#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/devices/sense_classes.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/recovery/regen_reads.h"
#include "firmware/volumes/raid/state/fail_drive.h"

namespace tarvo {
namespace {

constexpr u8 MAX_RESETS = 2;
constexpr u32 LINK_CHECK_PERIOD_TICKS = TICKS_PER_MINUTE;

constexpr u8 ASCQ_TEMPERATURE_EXCEEDED = 0x01;  // of ASC_WARNING
constexpr u8 ASCQ_CACHE_FAILURE = 0x9D;         // of ASC_INTERNAL_TARGET_FAILURE

enum class verdict { stop, retry };

// A failed request and its latest error.
struct trouble {
    preq_struct *failed;
    preq_struct *scratch;
    unsigned drive;
    sense_info sense;
    u8 retries;  // for errors of this kind

    verdict retry_up_to(u8 limit) const { return retries < limit ? verdict::retry : verdict::stop; }
};

// How often each kind of error has been met. A drive is not to be failed over a passing one because its bad block has
// been tried before.
struct errors_met {
    u8 by_sense_key[SENSE_KEY_MASK + 1] = {};
    u8 without_sense = 0;

    u8 &like(const preq_struct *failed)
    {
        const bool has_sense =
            failed->iop_error == IOP_SCSI_STATUS && failed->iop_scsi_status == SCSI_STATUS_CHECK_CONDITION;
        return has_sense ? by_sense_key[get_sense_info(failed).key & SENSE_KEY_MASK] : without_sense;
    }
};

bool has_descriptor_sense(const preq_struct *preq)
{
    const u8 response = preq->sense.iop_sense_byte_0 & SENSE_RESPONSE_MASK;
    return response == SENSE_DESCRIPTOR_CURRENT || response == SENSE_DESCRIPTOR_DEFERRED;
}

verdict give_up(const trouble &t, failure_reason reason)
{
    fail_drive(t.drive, t.scratch, reason);
    return verdict::stop;
}

verdict give_up_unless_bad_track(const trouble &t, failure_reason reason)
{
    return remappable_track_error(t.drive, t.sense.key, t.sense.asc, t.sense.ascq) ? verdict::stop : give_up(t, reason);
}

verdict rezero_and_retry(const trouble &t)
{
    if (has_scsi_command_set(t.drive))
        // The retry shows whether it helped.
        (void)rezero_unit(t.failed, t.scratch);
    return verdict::retry;
}

verdict spin_up_and_retry(const trouble &t)
{
    recover_spin_up_drive(t.failed, t.scratch, recovery_non_xor_buffer);
    const bool spinning = status_succeeded(t.failed->driver_status);
    t.failed->driver_status = STATUS_FAILED;
    return spinning ? verdict::retry : verdict::stop;
}

void report_refusal(const trouble &t, const char *what)
{
    if (t.failed->iop_error == IOP_SCSI_STATUS)
        UART_Print(0, "D%03u %s failed (KC=%02X:%02X)\n", t.drive, what, t.sense.key, t.sense.asc);
    else
        UART_Print(0, "D%03u %s failed (smgr_status=0x%X)\n", t.drive, what, t.failed->iop_error);
}

// A drive that the host runs itself is spared the reset, which would undo the host's settings.
verdict reset_and_retry(const trouble &t)
{
    if (drive_is_exposed_to_host(t.drive)) {
        if (PAL_API_AbortTaskSet(t.drive, PAL_ACTIVE_PATH, t.failed->scsi_lun) != PAL_SUCCESS)
            report_refusal(t, "AbortTaskSet");
    } else if (PAL_API_ResetDevice(t.drive, PAL_ACTIVE_PATH) != PAL_SUCCESS && !device_is_gone(t.drive)) {
        report_refusal(t, "reset");
        LOCKUP(LU_SMGR_RESET_TARGET_ERROR, 0, nullptr);
        return verdict::stop;
    }
    t.failed->reset_count++;
    return verdict::retry;
}

verdict judge_transport_error(const trouble &t, failure_reason reason)
{
    if (device_is_gone(t.drive))
        return verdict::stop;
    if (PAL_API_GetDevicePath(t.drive) != t.failed->path)
        return verdict::retry;
    return t.failed->reset_count < MAX_RESETS ? reset_and_retry(t) : give_up(t, reason);
}

void check_links_now_and_then()
{
    const u32 last = last_phy_error_check_time;
    if (last == 0 || OS_time_get() - last >= LINK_CHECK_PERIOD_TICKS)
        check_all_phy_DWORD_errors(get_thread_logical(), recovery_non_xor_buffer);
}

// The command has done its work; the sense data is only a remark. But if that is about an earlier command, this one has
// not been carried out.
verdict accept_data(const trouble &t)
{
    if (sense_is_deferred(t.failed))
        return t.retry_up_to(RECOVERY_RETRIES);
    t.failed->driver_status = STATUS_RECOVERED;
    return verdict::stop;
}

verdict judge_recovered_error(const trouble &t)
{
    drive_parms &parms = drive_params[t.drive];
    if (t.sense.asc == ASC_WARNING && t.sense.ascq == ASCQ_TEMPERATURE_EXCEEDED && !parms.overheated.exchange(1)) {
        interrupts_off lock;
        UART_Print(0, "D%03u (S/N %20.40s) is overheated!\n", t.drive, parms.serial_number);
    }
    return logical_type_of(t.failed) & RT_STRICT_READ ? verdict::stop : accept_data(t);
}

verdict judge_not_ready(const trouble &t)
{
    if (t.retries >= RECOVERY_RETRIES)
        return give_up(t, FAIL_STILL_NOT_READY);
    if (t.sense.asc == ASC_NOT_READY || t.sense.asc == ASC_MEDIUM_NOT_PRESENT)
        return spin_up_and_retry(t);
    return give_up(t, FAIL_NOT_READY);
}

// Regeneration is quicker than the drive's own attempts, but rebuild and expansion have nothing to fall back on.
verdict judge_unrecovered_block(const trouble &t)
{
    if (!is_rebuild_or_expansion(logical_type_of(t.failed)) || t.retries >= RECOVERY_RETRIES)
        return verdict::stop;
    return rezero_and_retry(t);
}

verdict judge_medium_error(const trouble &t)
{
    if (is_unrecovered_block(t.sense.asc))
        return judge_unrecovered_block(t);
    if (is_positioning_error(t.sense.asc))
        return t.retries < RECOVERY_RETRIES ? rezero_and_retry(t) : give_up_unless_bad_track(t, FAIL_POSITIONING_ERROR);
    return condemns_drive(t.sense.asc) ? give_up(t, FAIL_FATAL_MEDIUM_ERROR) : t.retry_up_to(1);
}

verdict judge_hardware_error(const trouble &t)
{
    switch (t.sense.asc) {
    case ASC_WRITE_PROTECTED:
    case ASC_DIAGNOSTIC_FAILURE:
    case ASC_SELF_TEST_FAILURE:
    case ASC_INTERNAL_TARGET_FAILURE:
    case ASC_OPERATOR_REQUEST:
        // A cache that fails while it is in use has lost data.
        if (has_descriptor_sense(t.failed) && t.sense.asc == ASC_INTERNAL_TARGET_FAILURE &&
            t.sense.ascq == ASCQ_CACHE_FAILURE && drive_params[t.drive].write_cache_is_enabled)
            return give_up(t, FAIL_UNHANDLED_SENSE);
        return give_up_unless_bad_track(t, FAIL_HARDWARE_ERROR);
    }
    if (t.retries == 0)
        return verdict::retry;

    switch (t.sense.asc) {
    case ASC_NO_RESPONSE_TO_SELECTION:
    case ASC_COMMUNICATION_FAILURE:
    case ASC_SERVO_FAULT:
        if (t.retries == 1)
            return t.failed->reset_count < MAX_RESETS ? reset_and_retry(t) : verdict::stop;
        break;
    case ASC_NO_SEEK_COMPLETE:
    case ASC_TRACK_FOLLOWING_ERROR:
        if (t.retries == 1)
            return rezero_and_retry(t);
        break;
    case ASC_NOT_READY:
    case ASC_MEDIUM_NOT_PRESENT:
    case ASC_SELF_CONFIGURATION_FAILED:
    case ASC_VENDOR_MOTOR_FAULT:
        // A drive that starts well and fails again each time would keep the Error task to itself.
        if (t.retries < RETRIES_AFTER_BUS_RESET)
            return spin_up_and_retry(t);
        break;
    }
    return give_up_unless_bad_track(t, FAIL_HARDWARE_ERROR);
}

verdict judge_aborted_command(const trouble &t)
{
    if (is_link_error(t.sense.asc))
        check_links_now_and_then();
    if (t.sense.asc == ASC_UNRECOVERED_READ_ERROR)
        return judge_unrecovered_block(t);
    if (t.retries == 0)
        return verdict::retry;
    if (t.retries == 1) {
        const bool reset =
            is_link_error(t.sense.asc) && t.failed->reset_count < MAX_RESETS && !drive_is_exposed_to_host(t.drive);
        return reset ? reset_and_retry(t) : spin_up_and_retry(t);
    }
    mp_add(t.drive, MP_ABORT_FAILURES, 1);
    return give_up(t, FAIL_ABORTED_COMMAND);
}

verdict judge_sense(const trouble &t)
{
    switch (t.sense.key) {
    case SENSE_NO_SENSE:
        return accept_data(t);
    case SENSE_RECOVERED_ERROR:
        return judge_recovered_error(t);
    case SENSE_NOT_READY:
        return judge_not_ready(t);
    case SENSE_MEDIUM_ERROR:
        return judge_medium_error(t);
    case SENSE_HARDWARE_ERROR:
        return judge_hardware_error(t);
    case SENSE_UNIT_ATTENTION:
        return t.retry_up_to(1);
    case SENSE_DATA_PROTECT:
        return give_up(t, FAIL_WRITE_PROTECTED);
    case SENSE_ABORTED_COMMAND:
        return judge_aborted_command(t);
    default:
        return verdict::stop;
    }
}

verdict judge(const trouble &t)
{
    switch (t.failed->iop_error) {
    case IOP_SCSI_STATUS:
        return t.failed->iop_scsi_status == SCSI_STATUS_CHECK_CONDITION ? judge_sense(t) : verdict::stop;
    case IOP_ABORTED:
        return t.failed->physical_transfer.flags & XFER_CONTROLLER_BUFFER ? verdict::stop
                                                                          : t.retry_up_to(RETRIES_AFTER_ABORT);
    case IOP_SELECTION_TIMEOUT:
        mp_add(t.drive, MP_TIMEOUTS, 1);
        return judge_transport_error(t, FAIL_TIMEOUT);
    case IOP_COMMAND_TIMEOUT:
        // The time-out has reset the drive already.
        mp_add(t.drive, MP_TIMEOUTS, 1);
        return t.failed->reset_count++ < MAX_RESETS ? verdict::retry : give_up(t, FAIL_TIMEOUT);
    case IOP_BUS_RESET:
    case IOP_UNSOLICITED_ABORT:
        return t.retry_up_to(RETRIES_AFTER_BUS_RESET);
    case IOP_PARITY_ERROR:
    case IOP_SEQUENCE_FAILURE:
        return judge_transport_error(t, FAIL_HARDWARE_ERROR);
    case IOP_AUTOSENSE_FAILED:
        mp_add(t.drive, MP_BAD_TARGETS, 1);
        return give_up(t, FAIL_AUTOSENSE);
    case IOP_DEVICE_RESET:
    case IOP_NOT_SENT:
        return t.retry_up_to(RECOVERY_RETRIES);
    default:
        return verdict::stop;
    }
}

// Whether a retry may go to the drive. No read goes to a member that is being rebuilt, which may not have the data yet,
// nor to any member of a failed volume, where blank drives may be marked MEMBER_OK.
bool drive_can_serve(const preq_struct *preq, const logical_data *volume)
{
    if (!drive_params[preq->actual_drive].drive_present)
        return false;
    if (!volume)
        return true;

    interrupts_off lock;
    const member_state_code state = volume->drive_state[preq->actual_drive];
    if (is_read_command(preq))
        return state != MEMBER_FAILED && state != MEMBER_REBUILD && volume->volume_state != VOL_FAILED;
    return state != MEMBER_FAILED;
}

void send_once(const preq_struct *failed, preq_struct *scratch)
{
    assert_in_task(TASK_ERROR);
    scratch->retry_count = 0;
    recover_logical->physical_count = 1;
    recover_logical->wake_id = static_cast<u16>(current_task_id());
    recover_logical->unit = failed->logical->unit;
    recover_logical->volume = failed->logical->volume;
    recover_logical->request_type = (logical_type_of(failed) & ~RT_FREE_AT_COMPLETION) | RT_ERROR_RETRY;
    queue_elevator_request(scratch, false);
    suspend_until_complete();
}

// Cuts a transfer down to a part of its data. All of its elements must lie in `sg` itself.
void keep_part(transfer_description &transfer, u32 offset, u32 bytes)
{
    const u64 host_elements = transfer.host_sg_flags;
    u32 kept = 0;
    transfer.bytes_to_transfer = bytes;
    for (u32 i = 0; i < transfer.sg_count && bytes != 0; i++) {
        const sg_element whole = transfer.sg[i];
        const u32 skipped = std::min(offset, whole.length);
        const u32 length = std::min(whole.length - skipped, bytes);
        offset -= skipped;
        bytes -= length;
        if (length == 0)
            continue;
        transfer.host_sg_flags &= ~(u64{1} << kept);
        transfer.host_sg_flags |= (host_elements >> i & 1) << kept;
        transfer.sg[kept++] = {whole.address + skipped, length, 0};
    }
    transfer.sg_count = kept;
}

bool another_attempt_is_pointless(const internal_cmd *command)
{
    const preq_struct *preq = command->physical;
    return (preq->physical_transfer.flags & XFER_CONTROLLER_BUFFER) || preq->iop_error == IOP_COMMAND_TIMEOUT ||
           !drive_params[command->drive].drive_present || get_sense_info(preq).key == SENSE_MEDIUM_ERROR;
}

}  // namespace

retry_outcome process_errors(preq_struct *failed, logical_data *volume, preq_struct *scratch)
{
    assert_in_task(TASK_ERROR);
    failed->recover_retry_count = 0;
    errors_met errors;
    for (bool first = true;; first = false) {
        failed->driver_status = STATUS_FAILED;
        if (!drive_can_serve(failed, volume))
            return retry_outcome::gave_up;
        if (!first && status_succeeded(retry_request(failed, scratch))) {
            failed->driver_status = STATUS_RECOVERED;
            return retry_outcome::succeeded;
        }
        const verdict next =
            judge({failed, scratch, failed->actual_drive, get_sense_info(failed), errors.like(failed)++});
        check_links_now_and_then();
        if (next == verdict::stop)
            return retry_outcome::gave_up;
    }
}

request_status retry_request(preq_struct *failed, preq_struct *scratch)
{
    prepare_regen_read(scratch, failed, failed->actual_drive);
    failed->recover_retry_count++;
    send_once(failed, scratch);

    failed->sense = scratch->sense;
    failed->iop_error = scratch->iop_error;
    failed->iop_scsi_status = scratch->iop_scsi_status;
    failed->iop_residual = scratch->iop_residual;
    failed->path = scratch->path;
    return scratch->driver_status;
}

request_status retry_part_of_write(preq_struct *failed, preq_struct *scratch, u64 first, u32 count)
{
    u64 whole_first;
    u32 whole_count;
    scsi_cdb_to_lba(failed->cdb, &whole_first, &whole_count);

    prepare_regen_read(scratch, failed, failed->actual_drive);
    build_cdb(BMIC_WRITE, scratch, first, count, {});
    scratch->block = first;
    keep_part(scratch->physical_transfer, static_cast<u32>(first - whole_first) * BLOCK_BYTES, count * BLOCK_BYTES);
    send_once(failed, scratch);
    return scratch->driver_status;
}

internal_cmd recovery_command(internal_op what, unsigned drive, u64 block, void *buffer, u32 bytes)
{
    return {.op = what,
            .drive = static_cast<u16>(drive),
            .buffer = buffer,
            .block = block,
            .length = bytes,
            .logical = recover_logical,
            .physical = get_physical_from_logical(recover_logical)};
}

request_status internal_retry(internal_cmd command, unsigned attempts)
{
    assert_may_wait_for_drives();
    request_status status;
    do
        status = internal_command_wait(command);
    while (status_failed(status) && --attempts != 0 && !another_attempt_is_pointless(&command));
    return status;
}

void recover_spin_up_drive(preq_struct *failed, preq_struct *scratch, u8 *buffer)
{
    const unsigned drive = failed->actual_drive;
    const request_status status = RequestDriveSpinUpOrDown(drive, true, scratch, buffer);

    // A SATA drive is started by reading a block. If that is a bad one, it spins all the same.
    const sense_info sense = get_sense_info(scratch);
    const bool bad_block = pal_device(drive).DeviceType == PAL_DEV_SATA && sense.key == SENSE_MEDIUM_ERROR &&
                           sense.asc == ASC_UNRECOVERED_READ_ERROR;
    if (!status_failed(status) || bad_block) {
        failed->driver_status = STATUS_RECOVERED;
        return;
    }
    failed->driver_status = STATUS_FAILED;
    mp_add(drive, MP_SPIN_UP_FAILURES, 1);
    fail_drive(drive, scratch, FAIL_SPIN_UP_IN_RECOVERY);
}

request_status rezero_unit(preq_struct *failed, preq_struct *scratch)
{
    return internal_retry(
        {.op = SCSI_REZERO_UNIT, .drive = failed->actual_drive, .logical = recover_logical, .physical = scratch});
}

bool device_is_gone(unsigned drive)
{
    return pal_device(drive).DevState.has(DEV_REMOVED | DEV_FAILED);
}

bool has_scsi_command_set(unsigned drive)
{
    const u8 type = pal_device(drive).DeviceType;
    return type == PAL_DEV_PSCSI || type == PAL_DEV_SAS;
}

void set_sense_information(preq_struct *preq, u64 block)
{
    const sense_info sense = get_sense_info(preq);
    set_block_sense(preq, sense.key, sense.asc, sense.ascq, block);
}

void set_block_sense(preq_struct *preq, u8 key, u8 asc, u8 ascq, u64 block)
{
    preq->iop_error = IOP_SCSI_STATUS;
    preq->iop_scsi_status = SCSI_STATUS_CHECK_CONDITION;
    preq->sense = {};
    if (block <= UINT32_MAX) {
        *reinterpret_cast<fixed_sense *>(preq->sense.bytes()) = {.response_code =
                                                                     SENSE_FIXED_CURRENT | SENSE_INFORMATION_VALID,
                                                                 .key = key,
                                                                 .information = static_cast<u32>(block),
                                                                 .additional_length = FIXED_SENSE_ADDITIONAL_LENGTH,
                                                                 .asc = asc,
                                                                 .ascq = ascq};
        return;
    }
    constexpr u8 DESCRIPTOR_BYTES = sizeof(block_descriptor_sense) - sizeof(descriptor_sense);
    *reinterpret_cast<block_descriptor_sense *>(preq->sense.bytes()) = {
        .header = {SENSE_DESCRIPTOR_CURRENT, key, asc, ascq, {}, DESCRIPTOR_BYTES},
        .descriptor_length = sizeof(block_descriptor_sense) - offsetof(block_descriptor_sense, valid),
        .valid = SENSE_INFORMATION_VALID,
        .information = block};
}

}  // namespace tarvo
