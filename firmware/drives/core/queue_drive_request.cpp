// Sends a request to its drive.
#include "firmware/drives/core/queue_drive_request.h"

#include "driver/entry_points.h"
#include "firmware/base/bit_set.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/protocol/devices/ata.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

namespace {

constexpr u32 IDLE_QUERY_TIMEOUT_S = 5;
constexpr u32 NORMAL_TIMEOUT_S = 20;
constexpr u32 LONG_TIMEOUT_S = 60;
constexpr u32 DOWNLOAD_TIMEOUT_S = 600;
constexpr u32 MAX_NORMAL_TRANSFER_BLOCKS = 1024;

constexpr uintptr_t IOP_SENT_MARK = 0x12345678;
constexpr u8 CDB_FORCE_UNIT_ACCESS = 0x08;  // in byte 1

shared<int> scanning_task = TASK_NONE;
shared<u32> drives_held_for_scan;  // a bit for each

bool is_internal(const preq_struct *preq)
{
    return preq->originator_code == ORIG_INTERNAL_COMMAND;
}

submit_result refuse(preq_struct *preq, submit_result reason)
{
    preq->reject_code = static_cast<u8>(reason);
    return reason;
}

void choose_path(preq_struct *preq)
{
    if (preq->originator_code != ORIG_PASS_THROUGH)
        preq->path = PAL_API_GetDevicePath(preq->actual_drive);

    const pal_dev_path_info &path = pal_device(preq->actual_drive).Path[preq->path];
    preq->bus_id = path.RootIndex;
    preq->PALPhyReq.PALRootPtr = path.PALRootPtr;
    preq->PALPhyReq.Handle = path.Handle;
    preq->PALPhyReq.UserCmdPtr = preq;
    preq->PALPhyReq.RequestType = preq->request_type == PREQ_TYPE_SMP       ? PAL_REQ_TYPE_SMP
                                  : preq->request_type == PREQ_TYPE_ADAPTER ? PAL_REQ_TYPE_ADAPTER
                                                                            : PAL_REQ_TYPE_SAS;
}

// An internal command to a device that has been pulled (DEV_REMOVED) ends at once. A host's request waits until the
// drive is failed, and then goes to recovery.
bool can_never_be_sent(const preq_struct *preq, device_state_flags device_state)
{
    return (device_state & DEV_FAILED) || ((device_state & DEV_REMOVED) && is_internal(preq));
}

// A write may have waited for so long that its drive has left. Another disk may then be arriving in that bay, with data
// of its own.
bool would_change_successor(const preq_struct *preq)
{
    if (drive_params[preq->actual_drive].drive_present || preq->originator_code == ORIG_PASS_THROUGH)
        return false;
    const u8 opcode = preq->cdb[0];
    return is_write_command(preq) || opcode == SCSI_WRITE_LONG_10 || opcode == SCSI_SERVICE_ACTION_OUT ||
           opcode == SCSI_REASSIGN_BLOCKS;
}

void complete_unsent(preq_struct *preq, iop_code error)
{
    preq->reject_code = 0;
    preq->driver_status = STATUS_FAILED;
    preq->iop_error = error;
    if (is_internal(preq))
        to_completion_task(preq);
    else
        physical_request_complete(preq);
}

submit_result reset_recovery_refusal(const preq_struct *preq)
{
    if (!IoPathVars.reset_recovery_active)
        return QDR_ACCEPTED;
    if (bus_reset_delay_counter[preq->bus_id] != 0)
        return QDR_REFUSED_RESET_DELAY;
    if (pdd[preq->actual_drive].reset_check_pending && preq->logical != bus_reset_recovery_logical)
        return QDR_REFUSED_RESET_CHECK;
    return QDR_ACCEPTED;
}

bool passes_during_scan(const preq_struct *preq)
{
    return is_command_of_scan(preq) || is_command_of_task(preq, TASK_PAL_EVENT) ||
           preq->logical == bus_reset_recovery_logical;
}

// The commands without which a removal could not be handled.
bool passes_while_disabled(const preq_struct *preq)
{
    return passes_during_scan(preq) || is_command_of_task(preq, TASK_ERROR) || (is_internal(preq) && !preq->logical);
}

bool is_query(const preq_struct *preq)
{
    switch (preq->cdb[0]) {
    case SCSI_TEST_UNIT_READY:
    case SCSI_REQUEST_SENSE:
    case SCSI_INQUIRY:
    case SCSI_MODE_SENSE_6:
    case SCSI_READ_CAPACITY_10:
    case SCSI_LOG_SENSE:
        return true;
    case SCSI_SERVICE_ACTION_IN:
        return (preq->cdb[1] & SCSI_SERVICE_ACTION_MASK) == SCSI_SA_READ_CAPACITY_16;
    default:
        return false;
    }
}

// The sender has set no limit, or a distant one.
bool may_never_end(const preq_struct *preq)
{
    return preq->originator_code == ORIG_PASS_THROUGH && preq->timeout_value > LONG_TIMEOUT_S;
}

bool may_take_hours(const preq_struct *preq)
{
    return may_never_end(preq) && !is_query(preq) && !is_read_command(preq) && !is_write_command(preq);
}

bool is_download(const u8 *cdb)
{
    return cdb[0] == SCSI_WRITE_BUFFER || (is_ata_pass_through(cdb) && is_microcode_download(passed_ata_command(cdb)));
}

// While the host erases a disk that no volume uses, the disk can answer nothing else. A query would time out, and the
// reset that follows would end the erase. So the firmware's own queries are answered with "busy" instead.
bool leaves_disk_to_host(const preq_struct *preq)
{
    return is_internal(preq) && (is_query(preq) || is_ata_pass_through(preq->cdb)) && !passes_during_scan(preq) &&
           drive_params[preq->actual_drive].drive_present && !configured(preq->actual_drive);
}

bool yields_to_rebuild(const preq_struct *preq, lreq_type type)
{
    return IoPathVars.rebuild_running && drive_params[preq->actual_drive].rebuild_queue_depth != 0 &&
           may_wait_for_rebuild(type);
}

bool held_back_for_rebuild(const preq_struct *preq)
{
    const u32 drive = preq->actual_drive;
    return pdd[drive].pdd_outstanding > drive_params[drive].rebuild_queue_depth ||
           (is_disk_io_quiesced_for_rebuild(drive) && !is_internal(preq));
}

// A rebuild reads a drive in order and gains by its read-ahead. On a SAS adapter a host read gets the force-unit-access
// bit, so that it does not push that data out of the drive's cache.
void bypass_drive_cache(preq_struct *preq)
{
    const u32 protocol = PALRoot[0].Protocol;
    if (is_read_command(preq) && protocol != PAL_PROTOCOL_AHCI && protocol != PAL_PROTOCOL_VIRTUAL)
        preq->cdb[1] |= CDB_FORCE_UNIT_ACCESS;
}

u32 timeout_of_command(const preq_struct *preq)
{
    if (is_query(preq))
        return pdd[preq->actual_drive].pdd_outstanding == 0 ? IDLE_QUERY_TIMEOUT_S : NORMAL_TIMEOUT_S;

    switch (preq->cdb[0]) {
    case SCSI_READ_10:
    case SCSI_READ_16:
    case SCSI_WRITE_10:
    case SCSI_WRITE_16:
        return get_block_count(preq) <= MAX_NORMAL_TRANSFER_BLOCKS ? NORMAL_TIMEOUT_S : LONG_TIMEOUT_S;
    case SCSI_REASSIGN_BLOCKS:
    case SCSI_SYNCHRONIZE_CACHE_10:
    case SCSI_SYNCHRONIZE_CACHE_16:
        return LONG_TIMEOUT_S;
    case SCSI_WRITE_BUFFER:
        return DOWNLOAD_TIMEOUT_S;
    default:
        return NORMAL_TIMEOUT_S;
    }
}

void arm_timeout(preq_struct *preq, lreq_type type)
{
    physical_drive_data &drive = pdd[preq->actual_drive];
    u32 seconds = timeout_of_command(preq);

    preq->queue_flags = {};
    if (may_take_hours(preq)) {
        preq->queue_flags |= PREQ_IN_ENDLESS_OUTSTANDING;
        ++drive.endless_outstanding;
    }
    if (is_download(preq->cdb)) {
        preq->queue_flags |= PREQ_IN_DOWNLOADS_OUTSTANDING;
        ++drive.downloads_outstanding;
        preq->timeout_value = std::min(preq->timeout_value, DOWNLOAD_TIMEOUT_S);  // the others wait for it
    }
    if (preq->originator_code == ORIG_PASS_THROUGH || has_own_timeout(type)) {
        seconds = preq->timeout_value;
    } else if (IoPathVars.host_long_timeouts) {
        seconds = LONG_TIMEOUT_S;
    } else if (seconds > NORMAL_TIMEOUT_S) {
        preq->queue_flags |= PREQ_IN_HUGE_OUTSTANDING;
        ++drive.huge_outstanding;
    } else if (drive.huge_outstanding != 0) {
        // The drive has a command with a long time-out, and may make this one wait for it.
        seconds = LONG_TIMEOUT_S;
    }
    preq->timeout_value = seconds;
    set_timeout_callback(preq, seconds, timeout_handler_stage1_abort);
}

void count_command(const preq_struct *preq, lreq_type type)
{
    const u32 drive = preq->actual_drive;
    pms_drive_data &statistics = pms_record.PhysicalDriveData[drive];
    const bool sampling = IoPathVars.pms_running;

    if (is_read_command(preq)) {
        drive_params[drive].cached_sectors_read += get_block_count(preq);
        if (sampling && statistics_count_reads(type))
            ++statistics.PHYS_read_requests;
    } else if (is_write_command(preq)) {
        drive_params[drive].cached_sectors_written += get_block_count(preq);
        if (sampling && statistics_count_writes(type))
            ++statistics.PHYS_write_requests;
    } else if (preq->cdb[0] == SCSI_START_STOP_UNIT) {
        read_performance_counter(drive);
    }

    const u32 depth = ++pdd[drive].pdd_outstanding + pdd[drive].pdd_queued;
    if (sampling && depth > statistics.PHYS_max_queue_depth)
        statistics.PHYS_max_queue_depth = depth;
}

void stamp(preq_struct *preq, lreq_type type)
{
    // Reports of errors and time-outs show the request's age, whether or not its latency is wanted.
    preq->start_time = HAL_API_Timer_ReadLPTimer();
    preq->pool_flags &= ~PREQ_START_TIME_VALID;
    if (IoPathVars.pms_running || IoPathVars.request_logging)
        preq->pool_flags |= PREQ_START_TIME_VALID;

    // A watched request that is late holds back the drive's others, whose own time-outs begin only when they are sent.
    // So it must have one itself.
    const bool watched = latency_is_watched(type) && (is_urgent(type) || preq->logical->command == BMIC_READ) &&
                         !may_never_end(preq) && drive_params[preq->actual_drive].rpm != RPM_SOLID_STATE;
    preq->timed_stamp = watched ? preq->start_time : NOT_TIMED;
}

void send(preq_struct *preq, lreq_type type)
{
    const u32 drive = preq->actual_drive;
    const bool for_host = preq->originator_code == ORIG_HOST_IO || preq->originator_code == ORIG_PASS_THROUGH;

    preq->iop = IOP_SENT_MARK;
    preq->driver_status = STATUS_GOOD;
    preq->reject_code = 0;
    preq->bus_resets_occurred = 0;
    preq->abort_on_timeout = {};
    preq->msix_vector = for_host && preq->logical ? preq->logical->msix_vector : 0;
    preq->host_direct_flag =
        for_host && (type & RT_HOST_ADDRESSES) && (drvr_raid_resource_inf.flags & RESOURCE_DELAYED_SG_MAPPING);

    stamp(preq, type);
    arm_timeout(preq, type);
    count_command(preq, type);

    pal_root *root = preq->PALPhyReq.PALRootPtr;
    // A failure comes back as the completion of the request.
    (void)root->CallIn.SendRequest(root, &preq->PALPhyReq);
    drive_params[drive].last_access_time.reset(OS_time_get());
}

}  // namespace

submit_result queue_drive_request(preq_struct *preq)
{
    const u32 drive = preq->actual_drive;
    const u32 depth_limit = drive_params[drive].qdepth_limit;
    if (depth_limit != 0 && pdd[drive].pdd_outstanding >= depth_limit)
        return refuse(preq, QDR_REFUSED_BUSY);

    // `choose_path` must come before the checks. If the disk has been exchanged, the handle that it copies is the new
    // disk's, and the request must not be sent. By then a scan is running or has failed the drive, and the checks see
    // one or the other.
    choose_path(preq);
    if (IoPathVars.sas_io_is_halted || ((drives_held_for_scan & drive_bit(drive)) && !passes_during_scan(preq)))
        return refuse(preq, QDR_REFUSED_HALTED);

    if (const device_state_flags state = pal_device(drive).DevState) {
        if (!can_never_be_sent(preq, state))
            return refuse(preq, QDR_REFUSED_NO_PATH);
        complete_unsent(preq, IOP_NOT_SENT);
        return QDR_ACCEPTED;
    }
    if (would_change_successor(preq)) {
        complete_unsent(preq, IOP_NOT_SENT);
        return QDR_ACCEPTED;
    }
    if (const submit_result refusal = reset_recovery_refusal(preq); refusal != QDR_ACCEPTED)
        return refuse(preq, refusal);

    if (drive_params[drive].media_error_count != 0 && short_circuit_ure(preq)) {
        physical_request_complete(preq);
        return QDR_ACCEPTED;
    }

    if (IoPathVars.driver_disabled && !passes_while_disabled(preq))
        return refuse(preq, QDR_REFUSED_HALTED);

    const lreq_type type = logical_type_of(preq);
    if (yields_to_rebuild(preq, type)) {
        if (held_back_for_rebuild(preq))
            return refuse(preq, QDR_REFUSED_BUSY);
        bypass_drive_cache(preq);
    }

    // The drive's index has had no device since the start, or since the last one left. Nothing would end a wait for
    // one.
    if (!preq->PALPhyReq.PALRootPtr) {
        sob_alert("FAILED: QDR PALRootPtr is NULL for PR=0x%08lx D%03u p%u\n", address_of(preq), drive, preq->path);
        complete_unsent(preq, IOP_NOT_SENT);
        return QDR_ACCEPTED;
    }
    if (pdd[drive].endless_outstanding != 0 && leaves_disk_to_host(preq)) {
        preq->iop_scsi_status = SCSI_STATUS_BUSY;
        complete_unsent(preq, IOP_SCSI_STATUS);
        return QDR_ACCEPTED;
    }

    // At the drive it would time out behind a long download, and the reset that follows could leave the drive without
    // any firmware.
    if (pdd[drive].downloads_outstanding != 0)
        return refuse(preq, QDR_REFUSED_BUSY);

    send(preq, type);
    return QDR_ACCEPTED;
}

void hold_drive_io_for_scan(u32 drives)
{
    scanning_task = current_task_id();
    drives_held_for_scan = drives;
}

void release_drive_io_after_scan()
{
    drives_held_for_scan = 0;
    scanning_task = TASK_NONE;
    for (u32 adapter = 0; adapter < PALMGR.PALRootCount; adapter++)
        restart_adapter(adapter);
}

bool is_command_of_task(const preq_struct *preq, int task)
{
    return is_internal(preq) && preq->logical && preq->logical->wake_id == task;
}

bool is_command_of_scan(const preq_struct *preq)
{
    const int task = scanning_task;
    return task != TASK_NONE && is_command_of_task(preq, task);
}

}  // namespace tarvo
