// Reading and writing the metadata area of a drive.
#include "firmware/drives/drive/metadata.h"

#include <cstring>
#include <initializer_list>

#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

constexpr unsigned ATTEMPTS = 3;

enum direction { READING, WRITING };

internal_cmd describe(direction way, unsigned drive, u32 block, u32 bytes, void *buffer, preq_struct *preq,
                      logical_request *lreq)
{
    internal_cmd command;
    command.block = drive_params[drive].metadata_start + block;
    if (command.block <= UINT32_MAX)
        command.op = way == WRITING ? SCSI_WRITE_10 : SCSI_READ_10;
    else
        command.op = way == WRITING ? SCSI_WRITE_16 : SCSI_READ_16;
    command.drive = static_cast<u16>(drive);
    command.buffer = buffer;
    command.length = bytes;
    command.logical = lreq;
    command.physical = preq;
    return command;
}

bool worth_another_attempt(direction way, const internal_cmd &command)
{
    const preq_struct *failed = command.physical;
    if (failed->iop_error == IOP_COMMAND_TIMEOUT || !drive_params[command.drive].drive_present)
        return false;
    return way == WRITING || failed->iop_error != IOP_SCSI_STATUS || get_sense_info(failed).key != SENSE_MEDIUM_ERROR;
}

[[nodiscard]] request_status transfer(direction way, const internal_cmd &command)
{
    for (unsigned attempt = 1;; attempt++) {
        const request_status status = internal_command_wait(command);
        if (!status_failed(status) || attempt == ATTEMPTS || !worth_another_attempt(way, command))
            return status;
    }
}

}  // namespace

request_status metadata_write(unsigned drive, u32 block, u32 bytes, void *buffer, preq_struct *preq,
                              logical_request *lreq, u8 copies)
{
    assert_may_wait_for_drives();
    if (!is_device_raid_mode(drive)) {
        UART_Print(0, "RIS write requested to drive with HBA-only access (D%03u, offset %u)\n", drive, block);
        return STATUS_GOOD;
    }
    internal_cmd command = describe(WRITING, drive, block, bytes, buffer, preq, lreq);
    command.op = op::repeated_write(command.op.opcode, copies);
    const internal_cmd flush{
        .op = SCSI_SYNCHRONIZE_CACHE_10, .drive = command.drive, .logical = lreq, .physical = preq};

    // What a drive has failed to flush is lost, whatever its next flush says, so it is written again.
    for (unsigned attempt = 1; attempt <= ATTEMPTS; attempt++) {
        const u32 losses = drive_cache_losses(drive);
        request_status status = transfer(WRITING, command);
        if (!status_failed(status) && drive_params[drive].write_cache_is_enabled)
            status |= transfer(WRITING, flush);
        if (status_failed(status) || drive_cache_losses(drive) == losses)
            return status;
    }
    return STATUS_FAILED;
}

request_status metadata_read_wait(unsigned drive, u32 block, u32 bytes, void *buffer, preq_struct *preq,
                                  logical_request *lreq)
{
    assert_may_wait_for_drives();
    return transfer(READING, describe(READING, drive, block, bytes, buffer, preq, lreq));
}

request_status metadata_write_no_wait(unsigned drive, u32 block, u32 prefix_bytes, void *prefix, u32 bytes,
                                      void *buffer, preq_struct *preq, logical_request *lreq, u8 copies)
{
    internal_cmd command = describe(WRITING, drive, block, bytes, buffer, preq, lreq);
    command.op = op::repeated_write(command.op.opcode, copies);
    if (prefix_bytes != 0) {
        command.op.options |= INTERNAL_PREFIXED;
        command.buffer2 = prefix;
        command.length2 = prefix_bytes;
    }
    return internal_command(&command);
}

bool drive_has_orlan_metadata(unsigned drive, logical_request *lreq, void *buffer)
{
    assert_may_wait_for_drives();
    if (drive >= PALMGR.MaxDrivesOnCtlr || (nvram_certification_flag() && IoPathVars.all_connectors_hba))
        return false;

    const char *signature = static_cast<const char *>(buffer) + offsetof(ris, header.entry.signature);
    preq_struct *preq = get_physical_from_logical(lreq);
    bool found = false;
    for (u32 block : {METADATA_OLD_RIS, METADATA_RIS, METADATA_RIS_SECOND_COPY}) {
        found = status_succeeded(metadata_read_wait(drive, block, BLOCK_BYTES, buffer, preq, lreq)) &&
                memcmp(signature, ris_signature, sizeof(ris_entry_header::signature)) == 0;
        if (found)
            break;
    }
    finished_with_physical(lreq);
    return found;
}

}  // namespace tarvo
