// Makes a block unreadable on purpose: by telling the drive to, or by writing it with a check code that doesn't fit.
#include "firmware/volumes/raid/recovery/mark_bad.h"

#include <algorithm>
#include <numeric>

#include "firmware/bkgnd/hooks.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/retry.h"

namespace tarvo {
namespace {

// Byte 1 of WRITE LONG.
constexpr u8 WRITE_UNCORRECTABLE = 0x40;
constexpr u8 CORRECTION_DISABLED = 0x80;

// Beside the key of fixed-format sense: the information field holds by how much the length was wrong.
constexpr u8 SENSE_INCORRECT_LENGTH = 0x20;

constexpr u32 SATA_LONG_SECTOR_BYTES = 520;
constexpr u32 MAX_LONG_SECTOR_BYTES = MARK_BAD_BUFFER_BLOCKS * BLOCK_BYTES;

// More wrong bytes than any drive can correct.
constexpr u32 USUAL_FIRST_BYTE = 64;
constexpr u32 USUAL_CORRUPT_BYTES = 255;

constexpr unsigned MARKING_PASSES = 2;
constexpr char ROUTINE[] = "mark_bad_permanently";

struct marking {
    unsigned drive;
    u64 block;
    u32 first_byte;
    u32 corrupt_bytes;
    bool must_check;
    logical_request *logical;
    u8 *buffer;

    internal_cmd command(internal_op what, u32 bytes) const
    {
        return {.op = what,
                .drive = static_cast<u16>(drive),
                .buffer = buffer,
                .block = block,
                .length = bytes,
                .logical = logical,
                .physical = get_physical_from_logical(logical)};
    }

    sense_info last_sense() const { return get_sense_info(logical->physical); }
};

[[nodiscard]] request_status write_long(const marking &m, u8 flags, u32 bytes)
{
    const bool beyond_10_bytes = m.block + bytes / BLOCK_BYTES > UINT32_MAX;
    const internal_cmd command = m.command(
        beyond_10_bytes ? op::service_action_out(flags | SCSI_SA_WRITE_LONG_16) : op::write_long_10(flags), bytes);
    const request_status status = internal_retry(command);

    // The time-out has reset the drive, which may be all that it needed.
    const bool was_reset = status_failed(status) && m.logical->physical->iop_error == IOP_COMMAND_TIMEOUT;
    return was_reset ? internal_retry(command) : status;
}

[[nodiscard]] request_status mark_sata_block(const marking &m)
{
    std::iota(m.buffer, m.buffer + SATA_LONG_SECTOR_BYTES, u8{0});
    return write_long(m, WRITE_UNCORRECTABLE | CORRECTION_DISABLED, SATA_LONG_SECTOR_BYTES);
}

// Without its attempts at correction the drive reports the block at once.
[[nodiscard]] request_status write_uncorrectable(marking &m)
{
    m.must_check = true;
    if (drive_params[m.drive].ext_inq_support_flags & EXT_INQ_CORRECTION_DISABLE) {
        const request_status status = write_long(m, WRITE_UNCORRECTABLE | CORRECTION_DISABLED, 0);
        if (!status_failed(status))
            return status;
    }
    return write_long(m, WRITE_UNCORRECTABLE, 0);
}

// Only the drive knows how long its sectors are, and says so by refusing another length.
[[nodiscard]] request_status read_long(const marking &m, u32 *bytes)
{
    *bytes = MAX_LONG_SECTOR_BYTES;
    for (unsigned attempt = 1;; attempt++) {
        const request_status status = internal_command_wait(m.command(SCSI_READ_LONG_10, *bytes));
        const sense_info sense = m.last_sense();
        const bool wrong_length = sense.key == SENSE_ILLEGAL_REQUEST && sense.asc == ASC_INVALID_FIELD_IN_CDB &&
                                  (m.logical->physical->sense.iop_sense_key & SENSE_INCORRECT_LENGTH);
        if (!status_failed(status) || !wrong_length || sense.information >= *bytes || attempt == RECOVERY_ATTEMPTS)
            return status;
        *bytes -= static_cast<u32>(sense.information);
    }
}

[[nodiscard]] request_status corrupt_long_sector(marking &m)
{
    u32 bytes;
    const request_status status = read_long(m, &bytes);
    if (!status_failed(status)) {
        for (u32 i = m.first_byte; i < bytes && i - m.first_byte < m.corrupt_bytes; i++)
            m.buffer[i] ^= 0xFF;
        return write_long(m, 0, bytes);
    }

    const sense_info sense = m.last_sense();
    if (sense.key == SENSE_ILLEGAL_REQUEST) {
        m.must_check = true;
        return write_long(m, WRITE_UNCORRECTABLE, 0);
    }
    if (sense.key == SENSE_MEDIUM_ERROR && remappable_media_error(sense.asc))
        return write_long(m, 0, bytes);
    sob_error("%s: attempts to mark D%03u LBA %lX bad failed\n", ROUTINE, m.drive, m.block);
    return status;
}

bool read_fails(const marking &m)
{
    m.logical->request_type = RT_NO_ERROR_LOG;
    if (!status_failed(internal_command_wait(
            m.command(internal_op(read_opcode(m.block, 1)).with(INTERNAL_KEEP_REQUEST_TYPE), BLOCK_BYTES)))) {
        sob_error("%s: D%03u LBA %lX marked bad but didn't return error after read-verify\n", ROUTINE, m.drive,
                  m.block);
        return false;
    }

    const sense_info sense = m.last_sense();
    if (!sense.valid)
        UART_Print(0, "%s: No INFO data from D%03u when reading known URE block!\n", ROUTINE, m.drive);
    else if (sense.information != m.block)
        UART_Print(0, "%s: D%03u reported wrong URE LBA, marked=0x%lX info=0x%lX!\n", ROUTINE, m.drive, m.block,
                   sense.information);
    return true;
}

[[nodiscard]] request_status mark_scsi_block(marking &m)
{
    const drive_parms &parms = drive_params[m.drive];
    for (unsigned pass = 0; pass < MARKING_PASSES; pass++) {
        request_status status = STATUS_FAILED;
        if (parms.ext_inq_support_flags & EXT_INQ_WRITE_UNCORRECTABLE)
            status = write_uncorrectable(m);
        if (status_failed(status) && parms.blocks <= UINT32_MAX)
            status = corrupt_long_sector(m);
        if (status_failed(status) || !m.must_check || read_fails(m))
            return status;
    }
    return STATUS_FAILED;
}

}  // namespace

request_status mark_bad_permanently(unsigned drive, u64 block, u32 corrupt_bytes, u32 first_byte, logical_request *lreq,
                                    u8 *buffer)
{
    assert_may_wait_for_drives();
    const bool sata = pal_device(drive).DeviceType == PAL_DEV_SATA;
    if (!sata && !has_scsi_command_set(drive))
        return STATUS_FAILED;
    if (known_bad_block(drive, block))
        return STATUS_GOOD;

    UART_Print(0, "%s: D%03u bad_block=0x%lX...\n", ROUTINE, drive, block);
    mp_add(drive, MP_MARKED_BAD_BLOCKS, 1);

    const bool usual = corrupt_bytes == 0;
    marking m = {.drive = drive,
                 .block = block,
                 .first_byte = usual ? USUAL_FIRST_BYTE : first_byte,
                 .corrupt_bytes = usual ? USUAL_CORRUPT_BYTES : corrupt_bytes,
                 .must_check = usual,
                 .logical = lreq,
                 .buffer = buffer};
    const request_status status = sata ? mark_sata_block(m) : mark_scsi_block(m);
    if (!status_failed(status) && usual)
        log_bad_block(drive, block, block, 1, MEF_INFO_VALID | MEF_CANNOT_FIX | MEF_READS_REFUSED | MEF_MARKED_BAD);
    return status;
}

request_status mark_ure(unsigned drive, u64 block)
{
    if (drive >= MAX_DRIVES || !drive_params[drive].drive_present)
        return STATUS_FAILED;

    const bool in_background = current_task_id() == TASK_BKGND;
    if (!in_background)
        background_suspend();
    const sector_buffer buffer = XRRAM_buffer(MARK_BAD_BUFFER_BLOCKS);
    logical_request *lreq = alloc_logical_request();
    const request_status status = mark_bad_permanently(drive, block, USUAL_CORRUPT_BYTES, 0, lreq, buffer);
    free_logical_request(lreq);
    if (!in_background)
        background_resume();
    return status;
}

}  // namespace tarvo
