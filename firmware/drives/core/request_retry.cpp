// What becomes of a failed drive command: another try, or a report to whoever sent it.
#include "firmware/drives/core/request_retry.h"

#include <algorithm>
#include <cstring>

#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/protocol/ciss.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

namespace {

// In descriptor-format sense whose first descriptor is the information descriptor.
constexpr unsigned DESCRIPTOR_VALID_BYTE = 10;
constexpr unsigned DESCRIPTOR_INFORMATION_BYTE = 12;

// The header and the ATA status return descriptor.
constexpr u8 ATA_PASS_THROUGH_SENSE_BYTES = 22;

// A SAS port driver puts these in place of a SCSI status when the device needs a rest.
constexpr u8 PORT_STATUS_FREEZE_FIRST = 0x52;
constexpr u8 PORT_STATUS_FREEZE_LAST = 0x53;

// How often a drive may fail its test after a bus reset: for any cause, and because of further resets.
constexpr u8 RESET_TESTS_ALLOWED = 2;
constexpr u8 RESET_TESTS_ALLOWED_AMID_RESETS = 5;

constexpr u32 FIRMWARE_FLASH_REST_TICKS = 300;

u8 response_code(const preq_struct *preq)
{
    return preq->sense.iop_sense_byte_0 & SENSE_RESPONSE_MASK;
}

bool has_scsi_status(const preq_struct *preq, u8 status)
{
    return preq->iop_error == IOP_SCSI_STATUS && preq->iop_scsi_status == status;
}

// ---- The retry

void freeze_if_port_asks(const preq_struct *preq)
{
    const u8 status = preq->iop_scsi_status;
    if (status < PORT_STATUS_FREEZE_FIRST || status > PORT_STATUS_FREEZE_LAST ||
        preq->actual_drive >= PALMGR.MaxDrivesOnCtlr)
        return;

    const PALDeviceInfo &device = pal_device(preq->actual_drive);
    if (device.DeviceType == PAL_DEV_SAS && !device.DevState.get() && !(device.ExtdDevState & FREEZE_AFTER_ERROR))
        PAL_API_DeviceForceIoFreeze(preq->PALPhyReq.PALRootPtr->RootIndex, preq->PALPhyReq.Handle, FREEZE_AFTER_ERROR);
}

bool retry_is_forbidden(const preq_struct *preq, const PALDeviceInfo &device)
{
    if (preq->originator_code == ORIG_PASS_THROUGH && nvram_certification_flag() && IoPathVars.all_connectors_raid)
        return true;
    if (preq->iop_error == IOP_COMMAND_TIMEOUT && device.DeviceType != PAL_DEV_SES)
        return true;
    return forbids_drive_retries(logical_type_of(preq));
}

// The drive would only say the same again.
bool answer_is_final(const preq_struct *preq, const sense_info &sense, bool sata)
{
    if (sense_is_deferred(preq))
        return true;
    if (sata && sense.key == SENSE_HARDWARE_ERROR && sense.asc == ASC_INTERNAL_TARGET_FAILURE &&
        sense.ascq == ASCQ_NONE)
        return true;

    switch (preq->cdb[0]) {
    case SCSI_TEST_UNIT_READY:
        return sense.key == SENSE_NOT_READY;
    case SCSI_START_STOP_UNIT:
        return sense.key == SENSE_HARDWARE_ERROR ||
               (sense.key == SENSE_NOT_READY && sense.asc == ASC_NOT_READY &&
                (sense.ascq == ASCQ_BECOMING_READY || sense.ascq == ASCQ_SPIN_UP_REQUIRED));
    case SCSI_READ_10:
    case SCSI_READ_16:
        return preq->retry_count != DRIVE_REQUEST_RETRIES && sense.key == SENSE_MEDIUM_ERROR && (sense.valid || sata);
    case SCSI_INQUIRY:
        return (preq->cdb[1] & INQUIRY_EVPD) && preq->cdb[2] == VPD_BLOCK_CHARACTERISTICS &&
               sense.key == SENSE_ILLEGAL_REQUEST;
    default:
        return false;
    }
}

bool has_lost_cached_writes(const preq_struct *preq, const sense_info &sense)
{
    const bool flush = preq->cdb[0] == SCSI_SYNCHRONIZE_CACHE_10 || preq->cdb[0] == SCSI_SYNCHRONIZE_CACHE_16;
    const bool sata = pal_device(preq->actual_drive).DeviceType == PAL_DEV_SATA;
    return flush && drive_params[preq->actual_drive].write_cache_is_enabled &&
           (sense.key == SENSE_MEDIUM_ERROR || sense.key == SENSE_HARDWARE_ERROR ||
            (sata && sense.key == SENSE_ABORTED_COMMAND));
}

// An enclosure processor that is full has room again in a moment. Whoever waits for one that never has, such as the
// background task, must get on with his other work.
bool has_been_full_too_long(unsigned processor)
{
    constexpr u32 LIMIT_TICKS = 20 * TICKS_PER_SECOND;
    static struct {
        u32 start;
        u32 last_answer;
    } spells[MAX_DRIVES];

    assert_interrupts_off();
    const u32 now = OS_time_get();
    auto &spell = spells[processor];
    if (now - std::exchange(spell.last_answer, now) > TICKS_PER_SECOND)
        spell.start = now;
    return now - spell.start > LIMIT_TICKS;
}

enum class retry { none, counted, free };

retry decide_retry(const preq_struct *preq, const sense_info &sense)
{
    const unsigned drive = preq->actual_drive;
    const PALDeviceInfo &device = pal_device(drive);
    if (retry_is_forbidden(preq, device))
        return retry::none;

    const bool enclosure = device.DeviceType == PAL_DEV_SES;
    const bool queue_full =
        has_scsi_status(preq, SCSI_STATUS_TASK_SET_FULL) && !(enclosure && has_been_full_too_long(drive));
    if (enclosure && device.DevPresStatus && !device.DevState.get() && preq->retry_count > 1)
        return queue_full ? retry::free : retry::counted;

    if (!drive_params[drive].drive_present || answer_is_final(preq, sense, device.DeviceType == PAL_DEV_SATA))
        return retry::none;

    // TASK SET FULL costs no retry while the drive has other commands, ours or the host's own: one of them will end and
    // make room.
    if (queue_full && (pdd[drive].pdd_outstanding != 0 || drive_params[drive].accel_io_path_enabled))
        return retry::free;
    if (preq->retry_count == 0)
        return retry::none;
    return queue_full && enclosure ? retry::free : retry::counted;
}

bool prepare_retry(preq_struct *preq)
{
    const unsigned drive = preq->actual_drive;
    if (drive >= MAX_DRIVES)
        return false;

    interrupts_off lock;
    freeze_if_port_asks(preq);

    const sense_info sense = get_sense_info(preq);
    if (erase_kcq_sanitize_in_progress(sense.key, sense.asc, sense.ascq)) {
        if (!is_drive_sanitizing(drive))
            set_drive_sanitizing(drive, SANITIZE_TYPE_RESUMED);
        return false;
    }
    if (has_lost_cached_writes(preq, sense)) {
        note_drive_cache_loss(drive);
        return false;
    }

    switch (decide_retry(preq, sense)) {
    case retry::none:
        return false;
    case retry::free:
        preq->driver_status = STATUS_GOOD;
        if (drive < PALMGR.MaxDrivesOnCtlr && !is_device_raid_mode(drive))
            last_hba_wce_status_check_time = 0;
        return true;
    case retry::counted:
        preq->driver_status = STATUS_RECOVERED;
        update_parent_status(preq);
        preq->retry_count--;
        return true;
    }
    return false;
}

// ---- The report to the host

bool host_wants_details(const preq_struct *preq)
{
    const lreq_type type = preq->logical->request_type;
    if (preq->originator_code == ORIG_PASS_THROUGH)
        return passes_errors_through(type);
    return preq->originator_code != ORIG_INTERNAL_COMMAND && (type & RT_RAW_ERRORS);
}

ciss_status command_status_of(iop_code iop_error)
{
    switch (iop_error) {
    case IOP_SCSI_STATUS:
        return CMD_TARGET_STATUS;
    case IOP_SEQUENCE_FAILURE:
        return CMD_PROTOCOL_ERR;
    case IOP_DATA_UNDERRUN:
        return CMD_DATA_UNDERRUN;
    case IOP_DATA_OVERRUN:
        return CMD_DATA_OVERRUN;
    case IOP_SELECTION_TIMEOUT:
    case IOP_NO_CONNECTION:
        return CMD_HARDWARE_ERR;
    case IOP_ABORTED:
    case IOP_BUS_RESET:
    case IOP_DEVICE_RESET:
    case IOP_TERMINATED:
    case IOP_NOT_SENT:
        return CMD_ABORTED;
    case IOP_UNSOLICITED_ABORT:
        return CMD_UNSOLICITED_ABORT;
    default:
        return CMD_TIMEOUT;
    }
}

// This model restarts with its new firmware before it has answered the command that carried it.
bool is_flash_without_answer(const preq_struct *preq)
{
    constexpr char model[] = "Maxtor 6H500F0";
    return preq->cdb[0] == SCSI_WRITE_BUFFER && preq->actual_drive < MAX_DRIVES &&
           memcmp(drive_params[preq->actual_drive].inquiry_data.product, model, sizeof model - 1) == 0;
}

void report_scsi_response(const preq_struct *preq)
{
    logical_request *lreq = preq->logical;
    if (is_flash_without_answer(preq)) {
        UART_Print(0, "Flashing Maxtor drive\n");
        host_set_cmd_status(&lreq->host, CMD_SUCCESS);
        lreq->status = STATUS_GOOD;
        OS_sleep(FIRMWARE_FLASH_REST_TICKS);
        return;
    }
    if (preq->iop_scsi_status != SCSI_STATUS_CHECK_CONDITION) {
        host_set_scsi_resp_data(&lreq->host, preq->iop_scsi_status, 0);
        return;
    }

    const size_t bytes =
        is_ata_pass_through(preq->cdb)
            ? ATA_PASS_THROUGH_SENSE_BYTES
            : std::min(sizeof(descriptor_sense) + preq->sense.iop_sense_addl_length, sizeof preq->sense);
    if (u8 *staged = host_set_scsi_resp_data(&lreq->host, SCSI_STATUS_CHECK_CONDITION, static_cast<u8>(bytes)))
        memcpy(staged, preq->sense.bytes(), std::max(bytes, sizeof(fixed_sense)));
}

void report_to_host(const preq_struct *preq)
{
    host_part *host = &preq->logical->host;
    if (!host->parent || host->transport != HOST_TRANSPORT_CISS)
        return;

    host_set_scsi_resp_data(host, SCSI_STATUS_GOOD, 0);
    if (preq->iop_error == IOP_GOOD)
        return;

    const ciss_status status = command_status_of(preq->iop_error);
    const bool has_residual = status == CMD_TARGET_STATUS || status == CMD_DATA_UNDERRUN;
    host_set_cmd_status(host, status, has_residual ? preq->iop_residual : 0);

    if (status == CMD_TARGET_STATUS || status == CMD_TIMEOUT ||
        (status == CMD_DATA_UNDERRUN && (preq->logical->request_type & RT_RAW_ERRORS)))
        report_scsi_response(preq);
}

// Tells whether the drive may have I/O again.
bool judge_reset_test(preq_struct *test)
{
    assert_interrupts_off();
    const unsigned drive = test->actual_drive;
    if (test->iop_error == IOP_GOOD || test->iop_error == IOP_SCSI_STATUS) {
        test->reset_count = 0;
        return true;
    }

    const u8 allowed = test->iop_error == IOP_BUS_RESET ? RESET_TESTS_ALLOWED_AMID_RESETS : RESET_TESTS_ALLOWED;
    if (++test->reset_count <= allowed && drive_params[drive].drive_present)
        return true;

    fail_drive(drive, test, FAIL_RESET_RECOVERY);
    test->reset_count = 0;
    return false;
}

}  // namespace

sense_info get_sense_info(const preq_struct *preq)
{
    if (!has_scsi_status(preq, SCSI_STATUS_CHECK_CONDITION))
        return {.asc = NO_SENSE_CODE, .ascq = NO_SENSE_CODE};

    const u8 *bytes = preq->sense.bytes();
    const u8 format = response_code(preq);
    if (format == SENSE_DESCRIPTOR_CURRENT || format == SENSE_DESCRIPTOR_DEFERRED) {
        const auto &sense = *reinterpret_cast<const descriptor_sense *>(bytes);
        const bool valid = bytes[DESCRIPTOR_VALID_BYTE] & SENSE_INFORMATION_VALID;
        return {static_cast<u8>(sense.key & SENSE_KEY_MASK), sense.asc, sense.ascq, valid,
                valid ? load_be64(bytes + DESCRIPTOR_INFORMATION_BYTE) : 0};
    }

    const auto &sense = *reinterpret_cast<const fixed_sense *>(bytes);
    const bool valid = sense.response_code & SENSE_INFORMATION_VALID;
    return {static_cast<u8>(sense.key & SENSE_KEY_MASK), sense.asc, sense.ascq, valid,
            valid ? sense.information.get() : 0};
}

bool sense_is_deferred(const preq_struct *preq)
{
    const u8 format = response_code(preq);
    return has_scsi_status(preq, SCSI_STATUS_CHECK_CONDITION) &&
           (format == SENSE_FIXED_DEFERRED || format == SENSE_DESCRIPTOR_DEFERRED);
}

bool drive_request_retry(preq_struct *preq)
{
    if (!prepare_retry(preq))
        return false;
    queue_elevator_request(preq, true);
    return true;
}

void update_parent_status(const preq_struct *preq)
{
    if (!preq->logical)
        return;

    interrupts_off lock;
    shared_flags<request_status> &status = preq->logical->status;
    status |= preq->driver_status;
    if (status.has(STATUS_FAILED))
        status &= ~STATUS_RECOVERED;
}

void complete_task_process_error(preq_struct *preq)
{
    assert_in_task(TASK_CMPLT);
    update_parent_status(preq);
    if (host_wants_details(preq))
        report_to_host(preq);
    if (VXEER_enabled)
        Update_VXEER_ErrorInfo(preq, preq->logical);
}

void reset_recovery_request_complete(preq_struct *preq)
{
    const unsigned drive = preq->actual_drive;
    {
        interrupts_off lock;
        pdd[drive].reset_check_pending = false;
        check_reset_recovery_complete();
        if (!judge_reset_test(preq))
            return;
    }
    restart_device(drive);
}

}  // namespace tarvo
