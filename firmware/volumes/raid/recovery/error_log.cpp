// Every failed drive request is written into the drive's error log and counted in its statistics.
#include "firmware/volumes/raid/recovery/error_log.h"

#include <algorithm>
#include <cstring>

#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/reset_recovery.h"
#include "firmware/protocol/devices/health_pages.h"
#include "firmware/protocol/devices/sense_classes.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// More errors than this bring the saving of the monitor data forward, unless somebody has chosen its period.
constexpr u8 ERRORS_BEFORE_EARLY_SAVE = 20;
constexpr u16 DEFAULT_MP_DELAY_MINUTES = 60;

constexpr u16 ANY_QUALIFIER = 0x100;

struct sense_code {
    u8 key;
    u8 asc;
    u16 ascq;
};

constexpr sense_code TRACK_ERRORS[] = {
    {SENSE_MEDIUM_ERROR, ASC_TRACK_FOLLOWING_ERROR, 0x00},
    {SENSE_MEDIUM_ERROR, ASC_POSITIONING_ERROR, 0x01},
    {SENSE_MEDIUM_ERROR, ASC_POSITIONING_ERROR, 0x03},
    {SENSE_HARDWARE_ERROR, ASC_NO_INDEX_SIGNAL, 0x00},
    {SENSE_HARDWARE_ERROR, ASC_WRITE_FAULT, 0x00},
    {SENSE_HARDWARE_ERROR, ASC_TRACK_FOLLOWING_ERROR, ANY_QUALIFIER},
    {SENSE_HARDWARE_ERROR, ASC_POSITIONING_ERROR, 0x01},
    {SENSE_HARDWARE_ERROR, ASC_DATA_SYNC_MARK_ERROR, 0x00},
};

// One of these in the log makes a track error the fault of the track.
constexpr sense_code TRACK_ERROR_SIGNS[] = {
    {SENSE_RECOVERED_ERROR, ASC_DEFECT_LIST_NOT_FOUND, 0x00},
    {SENSE_RECOVERED_ERROR, ASC_INTERNAL_TARGET_FAILURE, 0x00},
    {SENSE_NOT_READY, ASC_NOT_READY, 0xF2},
    {SENSE_MEDIUM_ERROR, ASC_TRACK_FOLLOWING_ERROR, 0x00},
    {SENSE_MEDIUM_ERROR, ASC_POSITIONING_ERROR, 0x01},
    {SENSE_MEDIUM_ERROR, ASC_POSITIONING_ERROR, 0x03},
    {SENSE_HARDWARE_ERROR, ASC_NO_INDEX_SIGNAL, 0x00},
    {SENSE_HARDWARE_ERROR, ASC_WRITE_FAULT, 0x03},
    {SENSE_HARDWARE_ERROR, ASC_TRACK_FOLLOWING_ERROR, ANY_QUALIFIER},
    {SENSE_HARDWARE_ERROR, ASC_POSITIONING_ERROR, 0x01},
    {SENSE_HARDWARE_ERROR, ASC_DATA_SYNC_MARK_ERROR, 0x16},
};

// The drive has moved a block by itself. Only code and qualifier count.
constexpr sense_code REALLOCATIONS[] = {
    {SENSE_RECOVERED_ERROR, ASC_WRITE_ERROR, 0x01},
    {SENSE_RECOVERED_ERROR, ASC_RECORD_NOT_FOUND, 0x06},
    {SENSE_RECOVERED_ERROR, ASC_DATA_SYNC_MARK_ERROR, 0x03},
    {SENSE_RECOVERED_ERROR, ASC_RECOVERED_WITHOUT_CORRECTION, 0x06},
    {SENSE_RECOVERED_ERROR, ASC_RECOVERED_WITH_CORRECTION, 0x02},
};

// Under the global lock. Until the drives' monitor data has been read there is no log to write to.
drive_error_entry save_drive_error_entries[DRIVE_ERROR_LOG_ENTRIES];
u32 save_error_count;
bool mp_data_has_been_read;

template <size_t Count>
bool listed(const sense_code (&codes)[Count], u8 key, u8 asc, u8 ascq)
{
    return std::any_of(codes, codes + Count, [=](const sense_code &code) {
        return code.key == key && code.asc == asc && (code.ascq == ascq || code.ascq == ANY_QUALIFIER);
    });
}

bool same(const drive_error_entry &a, const drive_error_entry &b)
{
    return std::memcmp(&a, &b, sizeof(a)) == 0;
}

// A tool that asks for more than there is makes no error. Nor does the firmware, which reads only the head of INQUIRY
// data at first, to learn its length.
bool is_harmless_misfit(const preq_struct *preq)
{
    if (preq->originator_code == ORIG_INTERNAL_COMMAND && preq->cdb[0] == SCSI_INQUIRY)
        return preq->iop_error == IOP_DATA_UNDERRUN || preq->iop_error == IOP_DATA_OVERRUN;
    return preq->iop_error == IOP_DATA_UNDERRUN && preq->originator_code == ORIG_PASS_THROUGH &&
           !is_read_command(preq) && !is_write_command(preq);
}

// Answers that say nothing about the drive's health.
bool is_expected_answer(const preq_struct *preq, const sense_info &sense)
{
    if (preq->iop_scsi_status == SCSI_STATUS_TASK_SET_FULL)
        return true;
    if (sense.key == SENSE_UNIT_ATTENTION && sense.asc == ASC_POWER_ON_OR_RESET)
        return preq->logical == bus_reset_recovery_logical || !is_device_discovery_complete();

    switch (preq->cdb[0]) {
    case SCSI_TEST_UNIT_READY:
        return sense.key == SENSE_NOT_READY;
    case SCSI_MODE_SENSE_6:
        return sense.key == SENSE_ILLEGAL_REQUEST &&
               (preq->cdb[2] & MODE_PAGE_CODE_MASK) == MODE_PAGE_INFORMATIONAL_EXCEPTIONS;
    case SCSI_ATA_PASS_THROUGH_12:
    case SCSI_ATA_PASS_THROUGH_16:
        return sense.key == SENSE_RECOVERED_ERROR;
    case SCSI_READ_BUFFER:
        return sense.key == SENSE_ILLEGAL_REQUEST;
    default:
        return false;
    }
}

// False when there is nothing to log.
bool describe(const preq_struct *preq, drive_error_entry *entry)
{
    const sense_info sense = get_sense_info(preq);
    const bool has_status = preq->iop_error == IOP_SCSI_STATUS;
    if (preq->iop_error == IOP_GOOD || is_harmless_misfit(preq) || (has_status && is_expected_answer(preq, sense)))
        return false;

    u64 block = sense.information;
    if (!sense.valid)
        scsi_cdb_to_lba(preq->cdb, &block, nullptr);
    *entry = {.error_type = has_status ? DRIVE_ERROR_SCSI : DRIVE_ERROR_TRANSPORT,
              .scsi_operation = preq->cdb[0],
              .scsi_status = preq->iop_scsi_status,
              .cam_status = preq->iop_error,
              .block = static_cast<u32>(block),
              .reference_time = preq->actual_drive,
              .additional_info = static_cast<u16>(block >> 32)};
    if (has_status) {
        entry->sense_key = sense.key;
        entry->qualifier = sense.ascq;
        entry->sense_code = sense.asc;
        entry->block_valid = sense.valid | (sense_is_deferred(preq) ? preq->sense.iop_sense_byte_0 << 1 : 0);
    }
    return true;
}

void append_to_log(drive_parms &parms, drive_error_entry entry)
{
    drive_error_log &log = parms.error_log;
    const u32 logged = log.errors_logged;
    entry.reference_time = parms.mp_saved.service_minutes.get();
    if (logged != 0 && same(entry, log.log[(logged - 1) % DRIVE_ERROR_LOG_ENTRIES]))
        return;

    log.log[logged % DRIVE_ERROR_LOG_ENTRIES] = entry;
    if (logged != UINT32_MAX)
        log.errors_logged += 1;

    if (++parms.errors_logged_since_last_mp_save > ERRORS_BEFORE_EARLY_SAVE && global_ris &&
        global_ris->ctlr.mp_delay == DEFAULT_MP_DELAY_MINUTES)
        mp_save_needed_due_to_drive_errors = 1;
}

void store(const drive_error_entry &entry)
{
    const u32 drive = entry.reference_time;
    if (drive >= MAX_DRIVES || !drive_params[drive].drive_present)
        return;

    interrupts_off lock;
    if (mp_data_has_been_read)
        append_to_log(drive_params[drive], entry);
    else if (save_error_count < DRIVE_ERROR_LOG_ENTRIES &&
             (save_error_count == 0 || !same(entry, save_drive_error_entries[save_error_count - 1])))
        save_drive_error_entries[save_error_count++] = entry;
}

void count_by_direction(const preq_struct *preq, mp_field if_read, mp_field if_write)
{
    const u8 opcode = preq->cdb[0];
    const bool long_16 = (preq->cdb[1] & SCSI_SA_READ_LONG_16) == SCSI_SA_READ_LONG_16;
    if (is_read_command(preq) || opcode == SCSI_READ_6 || opcode == SCSI_READ_LONG_10 ||
        (opcode == SCSI_SERVICE_ACTION_IN && long_16))
        mp_add(preq->actual_drive, if_read, 1);
    else if (is_write_command(preq) || opcode == SCSI_WRITE_6 || opcode == SCSI_WRITE_LONG_10 ||
             (opcode == SCSI_SERVICE_ACTION_OUT && long_16))
        mp_add(preq->actual_drive, if_write, 1);
}

void count_recovered_error(const preq_struct *preq, const sense_info &sense)
{
    const unsigned drive = preq->actual_drive;
    if (sense.asc == ASC_RECOVERED_WITH_CORRECTION)
        mp_add(drive, MP_READ_ERRORS_CORRECTED, 1);
    else if (sense.asc == ASC_RECOVERED_WITHOUT_CORRECTION)
        mp_add(drive, MP_READ_ERRORS_RETRIED, 1);
    else if (sense.asc == ASC_FAILURE_PREDICTED)
        set_smart_trip_detected(drive, sense.ascq);
    else
        count_by_direction(preq, MP_READ_ERRORS_RETRIED, MP_WRITE_ERRORS_RECOVERED);
}

void count_sense(const preq_struct *preq, const sense_info &sense)
{
    const unsigned drive = preq->actual_drive;
    switch (sense.key) {
    case SENSE_RECOVERED_ERROR:
        count_recovered_error(preq, sense);
        break;
    case SENSE_NOT_READY:
        if (preq->cdb[0] != SCSI_TEST_UNIT_READY)
            mp_add(drive, MP_NOT_READY_FAILURES, 1);
        break;
    case SENSE_MEDIUM_ERROR:
    case SENSE_DATA_PROTECT:
        if (is_positioning_error(sense.asc) || condemns_drive(sense.asc))
            mp_add(drive, MP_MEDIA_FAILURES, 1);
        else if (is_unrecovered_block(sense.asc))
            count_by_direction(preq, MP_READ_ERRORS_HARD, MP_WRITE_ERRORS_HARD);
        break;
    case SENSE_HARDWARE_ERROR:
        if (sense.asc != ASC_POSITIONING_ERROR)
            mp_add(drive, MP_HARDWARE_ERRORS, 1);
        break;
    case SENSE_ABORTED_COMMAND:
        if (is_link_error(sense.asc))
            mp_add(drive, MP_BUS_FAULTS, 1);
        break;
    }
}

}  // namespace

void log_drive_error(const preq_struct *failed, const drive_error_entry *entry)
{
    drive_error_entry described;
    if (!failed && entry)
        store(*entry);
    else if (failed && describe(failed, &described))
        store(described);
}

void retrieve_startup_errors()
{
    interrupts_off lock;
    mp_data_has_been_read = true;
    for (u32 i = 0; i < save_error_count; i++)
        store(save_drive_error_entries[i]);
    save_error_count = 0;
}

void monitor_stats(preq_struct *failed)
{
    if (failed->actual_drive >= MAX_DRIVES || is_harmless_misfit(failed))
        return;

    switch (failed->iop_error) {
    case IOP_PARITY_ERROR:
    case IOP_DATA_OVERRUN:
    case IOP_UNEXPECTED_BUS_FREE:
    case IOP_SEQUENCE_FAILURE:
    case IOP_DATA_UNDERRUN:
        mp_add(failed->actual_drive, MP_BUS_FAULTS, 1);
        break;
    case IOP_ABORTED:
    case IOP_BUS_RESET:
    case IOP_DEVICE_RESET:
    case IOP_UNSOLICITED_ABORT:
        if (failed->abort_on_timeout & PREQ_TIMED_OUT)
            failed->iop_error = IOP_COMMAND_TIMEOUT;
        break;
    case IOP_SCSI_STATUS: {
        const sense_info sense = get_sense_info(failed);
        if (listed(REALLOCATIONS, SENSE_RECOVERED_ERROR, sense.asc, sense.ascq))
            count_reallocation(failed);
        count_sense(failed, sense);
        break;
    }
    default:
        break;
    }
}

void count_reallocation(const preq_struct *preq)
{
    mp_add(preq->actual_drive, MP_REALLOCATED_SECTORS, 1);
    if (logical_type_of(preq) == RT_SURFACE_ANALYSIS && preq->logical->volume)
        ++preq->logical->volume->surface.reassigned_blocks;
}

void set_smart_trip_detected(unsigned drive, u8 ascq)
{
    drive_parms &parms = drive_params[drive];
    mp_add(drive, MP_SMART_ERRORS, 1);
    parms.predictive_failure_ascq = ascq;
    flag_predicted_failure(drive);

    if (ascq == ASCQ_ENDURANCE_LIMIT_MET &&
        (parms.ssd_gas_gauge_flags & (GAS_GAUGE_PRESENT | GAS_GAUGE_WORN_OUT)) == GAS_GAUGE_PRESENT) {
        parms.ssd_gas_gauge_flags |= GAS_GAUGE_WORN_OUT;
        log_drive_event(EVENT_DRIVE_WORN_OUT, drive, FAIL_PREDICTED);
    }
}

bool remappable_track_error(unsigned drive, u8 key, u8 asc, u8 ascq)
{
    if (drive >= MAX_DRIVES || drive_params[drive].rpm == RPM_SOLID_STATE || !drive_params[drive].naa_vendor_match ||
        !listed(TRACK_ERRORS, key, asc, ascq))
        return false;

    interrupts_off lock;
    const drive_error_log &log = drive_params[drive].error_log;
    const u32 entries = std::min<u32>(log.errors_logged, DRIVE_ERROR_LOG_ENTRIES);
    return std::any_of(log.log, log.log + entries, [](const drive_error_entry &entry) {
        return listed(TRACK_ERROR_SIGNS, entry.sense_key, entry.sense_code, entry.qualifier);
    });
}

bool remappable_media_error(u8 asc)
{
    return is_unrecovered_block(asc) || asc == ASC_RECOVERED_WITHOUT_CORRECTION || asc == ASC_RECOVERED_WITH_CORRECTION;
}

}  // namespace tarvo
