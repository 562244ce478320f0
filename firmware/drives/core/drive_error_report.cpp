// Decides which failed drive requests are worth a line on the console, and writes it.
#include "firmware/drives/core/drive_error_report.h"

#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/injected_faults.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/request_dump.h"
#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/hooks.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace tarvo {

shared<u8> verbose_drive_failure;

namespace {

constexpr u32 FULL_QUEUES_PER_REPORT = 500;
constexpr u8 SA_REPORT_SUPPORTED_OPCODES = 0x0C;
constexpr u8 FIRST_VENDOR_VPD_PAGE = 0xC0;
constexpr unsigned SENSE_BYTES_PER_LINE = 28;

shared<u32> full_queues;

bool checked(const preq_struct *preq)
{
    return preq->iop_scsi_status == SCSI_STATUS_CHECK_CONDITION;
}

void printPhysReqFailure(const preq_struct *preq, const sense_info &sense)
{
    const bool recovered = preq->iop_error == IOP_SCSI_STATUS && sense.key == SENSE_RECOVERED_ERROR;
    const u32 age = OS_LP_Timer() - preq->start_time;
    UART_Print(0, "%s PR=0x%08x D%03u Op=%02x PLErr=%02x IopErr=%02x S=%02x (age=%u.%05u s, tttmo=%u s)\n",
               recovered ? "Recovered" : "Fatal", static_cast<u32>(address_of(preq)), preq->actual_drive, preq->cdb[0],
               preq->PALPhyReq.PLErr, preq->iop_error, preq->iop_scsi_status, age / LP_TIMER_PER_SECOND,
               age % LP_TIMER_PER_SECOND, preq->timeout_value);
}

bool is_from_host(const preq_struct *preq)
{
    return logical_type_of(preq).has(RT_HOST);
}

bool is_host_command_to_other_device(const preq_struct *preq)
{
    return is_from_host(preq) && drive_params[preq->actual_drive].non_disk_device_present;
}

// An SMP request counts its whole frame in cdb_length.
unsigned cdb_bytes(const preq_struct *preq)
{
    return std::min<unsigned>(preq->cdb_length, sizeof(preq->cdb));
}

// Failures that come with sense data which is not worth showing either.
bool concerns_sanitize(const preq_struct *preq, const sense_info &sense)
{
    const u8 *cdb = preq->cdb;
    if (!checked(preq))
        return false;
    if (cdb[0] == SCSI_MAINTENANCE_IN && cdb[1] == SA_REPORT_SUPPORTED_OPCODES && cdb[3] == SCSI_SANITIZE &&
        sense.key == SENSE_ILLEGAL_REQUEST)
        return true;
    return erase_kcq_sanitize_in_progress(sense.key, sense.asc, sense.ascq) && !is_from_host(preq);
}

bool follows_from_own_reset(const preq_struct *preq, const sense_info &sense)
{
    const iop_code error = preq->iop_error;
    if (IoPathVars.reset_recovery_active &&
        (error == IOP_DEVICE_RESET || error == IOP_BUS_RESET || error == IOP_ABORTED))
        return true;
    return pdd[preq->actual_drive].reset_check_pending && checked(preq) && sense.key == SENSE_UNIT_ATTENTION &&
           sense.asc == ASC_POWER_ON_OR_RESET;
}

// A failure that needs no report: the command has asked for something that a healthy device need not have.
bool is_unanswered_question(const preq_struct *preq, const sense_info &sense)
{
    const u8 *cdb = preq->cdb;
    switch (cdb[0]) {
    case SCSI_INQUIRY: {
        const bool vendor_page = (cdb[1] & INQUIRY_EVPD) && cdb[2] >= FIRST_VENDOR_VPD_PAGE;
        return is_from_host(preq) ||
               (sense.key == SENSE_ILLEGAL_REQUEST &&
                (cdb[2] == VPD_BLOCK_CHARACTERISTICS || (vendor_page && sense.asc == ASC_INVALID_FIELD_IN_CDB)));
    }
    case SCSI_TEST_UNIT_READY:
        return sense.key == SENSE_NOT_READY ||
               (is_host_command_to_other_device(preq) && sense.asc == ASC_MEDIUM_NOT_PRESENT);
    case SCSI_MODE_SENSE_6:
        return true;
    case SCSI_SERVICE_ACTION_IN:
        return cdb[1] == SCSI_SA_READ_CAPACITY_16;
    default:
        return false;
    }
}

// Where the host shares a drive's queue, full queues come in floods.
bool is_suppressed_full_queue(const preq_struct *preq)
{
    if (preq->cdb[0] == SCSI_LOG_SENSE || preq->iop_scsi_status != SCSI_STATUS_TASK_SET_FULL ||
        !(drive_params[preq->actual_drive].accel_io_path_enabled || (logical_type_of(preq) & RT_RAW_ERRORS)))
        return false;

    const u32 seen = full_queues;
    full_queues = (seen + 1) % FULL_QUEUES_PER_REPORT;
    return seen != 0;
}

void print_details(const preq_struct *preq, const sense_info &sense)
{
    const drive_parms &params = drive_params[preq->actual_drive];
    const u8 *cdb = preq->cdb;
    const bool long_form = cdb[0] == SCSI_READ_16 || cdb[0] == SCSI_WRITE_16;
    const u64 block = long_form ? load_be64(&cdb[2]) : load_be32(&cdb[2]);
    const u32 count = long_form ? load_be32(&cdb[10]) : load_be16(&cdb[7]);

    if (sense.key == SENSE_MEDIUM_ERROR && sense.asc == ASC_UNRECOVERED_READ_ERROR)
        UART_Print(0, " LBA=0x%lX Cnt=0x%X\n", block, count);
    if (sense.key != SENSE_ILLEGAL_REQUEST)
        return;

    if (sense.asc == ASC_LBA_OUT_OF_RANGE)
        UART_Print(0, " LBA=0x%lX Cnt=0x%X DrvCap=0x%lX %s=0x%lX\n", block, count, params.blocks.get(),
                   long_form ? "LBA" : "MetaLBA", params.metadata_start.get());
    if (preq->cdb_length != 0) {
        UART_Print(0, " Bad CDB:\n");
        dump_hex(cdb, cdb_bytes(preq), DUMP_OFFSETS);
    }
}

// A line that is printed whole, so that those of other contexts don't land inside it.
struct hex_line {
    char text[100] = "";
    size_t used = 0;

    void add(const u8 *bytes, unsigned count, const char *separator)
    {
        for (unsigned i = 0; i < count; i++)
            used += snprintf(text + used, sizeof(text) - used, "%s%02X", separator, bytes[i]);
    }
};

}  // namespace

void print_drive_error(const preq_struct *preq)
{
    const sense_info sense = get_sense_info(preq);
    if (preq->originator_code == ORIG_PASS_THROUGH)
        return printPhysReqFailure(preq, sense);

    if (concerns_sanitize(preq, sense))
        return;
    if (checked(preq) && sense.key != SENSE_NOT_READY && !is_host_command_to_other_device(preq))
        print_sense_data(preq);

    const bool reserved_by_another =
        preq->iop_error == IOP_SCSI_STATUS && preq->iop_scsi_status == SCSI_STATUS_RESERVATION_CONFLICT;
    if (follows_from_own_reset(preq, sense) || is_unanswered_question(preq, sense) || reserved_by_another ||
        is_suppressed_full_queue(preq))
        return;

    printPhysReqFailure(preq, sense);
    if (!checked(preq)) {
        UART_Print(0, "\n");
        return;
    }
    printScsiKCQ(sense.key, sense.asc, sense.ascq);
    print_details(preq, sense);
}

void print_sense_data(const preq_struct *preq)
{
    const bool mute = !verbose_drive_failure;
    hex_line cdb;
    cdb.add(preq->cdb, cdb_bytes(preq), "");

    interrupts_off lock;
    UART_Print(mute, "Drive SN: %.40s\n%s%s\nCC Sense Data--\n", drive_params[preq->actual_drive].serial_number,
               cdb.used ? "CDB=0x" : "", cdb.text);
    for (unsigned first = 0; first < PREQ_SENSE_BYTES; first += SENSE_BYTES_PER_LINE) {
        hex_line sense;
        sense.add(preq->sense.bytes() + first, SENSE_BYTES_PER_LINE, " ");
        UART_Print(mute, "%02X:%s\n", first, sense.text);
    }
}

void PAL_API_LogErrors(preq_struct *preq)
{
    if (logical_type_of(preq) != RT_NO_ERROR_LOG)
        log_media_error(preq);
    log_drive_error(preq);
    monitor_stats(preq);
    if (status_failed(preq->driver_status))
        print_drive_error(preq);
}

void PAL_API_SetupInjectedError(preq_struct *preq)
{
    shared<u16> &marks = fault_injection_drives[preq->actual_drive / 16];
    const u16 mark = 1 << preq->actual_drive % 16;
    if (!(marks & mark))
        return;
    marks &= ~mark;

    const inject_faults_buffer &fault = fault_injection_buffer;
    preq->driver_status = STATUS_FAILED;
    preq->iop_error = static_cast<iop_code>(fault.iop_error);
    preq->iop_scsi_status = fault.iop_scsi_status;
    preq->sense.iop_sense_byte_0 = fault.iop_sense_byte_0;
    preq->sense.iop_sense_key = fault.iop_sense_key;
    preq->sense.iop_sense_code = fault.iop_sense_code;
    preq->sense.iop_sense_qual = fault.iop_sense_qual;
    memcpy(preq->sense.iop_info_dword, &fault.iop_info_dword, sizeof(preq->sense.iop_info_dword));
}

}  // namespace tarvo
