// The commands that identification, set-up and spin-up are made of, with their rules for a second try.
#include "firmware/drives/drive/drive_commands.h"

#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

// Runs commands against one drive, one after the other, all sharing the same logical request,
// physical request and buffer. A command is described, sent and waited for; its status is
// returned, while its data stay in the buffer and its error details in the physical request. So
// iop_error(), sense() and refused() speak only of the latest attempt and must be asked before the
// next one. ATA reads differ: the task file is filled into the physical request first, then sent.
drive_commands::drive_commands(unsigned to_drive, logical_request *lreq, void *data, preq_struct *preq)
    : drive(static_cast<u16>(to_drive)), logical(lreq), physical(preq ? preq : get_physical_from_logical(lreq)),
      buffer(static_cast<u8 *>(data)), holds_pair_(!preq)
{}

drive_commands::~drive_commands()
{
    // A physical request handed in by the caller stays the caller's.
    if (holds_pair_)
        finished_with_physical(logical);
}

internal_cmd drive_commands::describe(internal_op what, u32 length) const
{
    return {.op = what, .drive = drive, .buffer = buffer, .length = length, .logical = logical, .physical = physical};
}

bool drive_commands::worth_repeating(request_status status, retry again) const
{
    return !status_succeeded(status) && (again == retry::once || (again == retry::unless_refused && !refused()));
}

request_status drive_commands::send(internal_op what, u32 length, retry again) const
{
    const request_status status = internal_command_wait(describe(what, length));
    // The second send takes the default retry::never, so the recursion ends after two attempts.
    return worth_repeating(status, again) ? send(what, length) : status;
}

request_status drive_commands::fetch(const internal_cmd &command, retry again) const
{
    // A short or failed answer then leaves zeros behind, not bytes of an earlier command.
    memset(buffer, 0, command.length);
    const request_status status = internal_command_wait(command);
    return worth_repeating(status, again) ? fetch(command, retry::never) : status;
}

request_status drive_commands::fetch(internal_op what, u32 length, retry again) const
{
    return fetch(describe(what, length), again);
}

request_status drive_commands::mode_sense(u8 page, retry again) const
{
    return fetch(op::mode_sense(page), sizeof(mode_parameters), again);
}

request_status drive_commands::mode_select(bool save) const
{
    return send(op::mode_select(save), sizeof(mode_parameters), retry::once);
}

u32 drive_commands::fetch_log(u8 page, u32 length) const
{
    if (status_failed(fetch(op::log_sense(LOG_VALUES_CUMULATIVE | page), length)) ||
        (buffer[0] & LOG_PAGE_CODE_MASK) != page)
        return 0;
    const u32 asked = physical->physical_transfer.bytes_to_transfer;
    // Bytes that never came are taken off: 512 asked with a residual of 448 gives 64. The min()
    // keeps a residual larger than the request from wrapping below 0.
    return iop_error() == IOP_DATA_UNDERRUN ? asked - std::min(asked, physical->iop_residual) : asked;
}

request_status drive_commands::send_task_file(unsigned cdb_bytes) const
{
    internal_cmd command;
    memset(buffer, 0, BLOCK_BYTES);
    return internal_ata_passthru_pio_in(&command, logical, physical, buffer, drive, cdb_bytes);
}

request_status drive_commands::read_ata_log(u8 log, u8 page) const
{
    fill_ata_read_log(physical, log, page);
    return send_task_file(SCSI_MAX_CDB_BYTES);
}

request_status drive_commands::read_ata_sector(task_file_filler fill) const
{
    fill(physical);
    return send_task_file(SCSI_MAX_CDB_BYTES);
}

request_status drive_commands::read_sct_status() const
{
    constexpr unsigned SHORT_CDB_BYTES = 12;
    fill_ata_smart_read_log_sct_command(physical);
    return send_task_file(SHORT_CDB_BYTES);
}

request_status drive_commands::start_unit(bool immediate, u32 timeout_s) const
{
    logical->request_type = RT_OWN_TIMEOUT;
    physical->timeout_value = timeout_s;
    // Sent once only, since a second try could make the caller wait timeout_s twice.
    return send(op::start_unit(immediate).with(INTERNAL_KEEP_REQUEST_TYPE));
}

iop_code drive_commands::iop_error() const
{
    return physical->iop_error;
}

bool drive_commands::refused() const
{
    return sense().key == SENSE_ILLEGAL_REQUEST;
}

bool drive_commands::started_with_medium_error() const
{
    const sense_info error = sense();
    return pal_device(drive).DeviceType == PAL_DEV_SATA && error.key == SENSE_MEDIUM_ERROR &&
           (error.asc == ASC_UNRECOVERED_READ_ERROR || error.asc == ASC_RECORD_NOT_FOUND);
}

pooled_logical::pooled_logical() : pooled_logical(nullptr) {}

// A null argument means that one is taken from the pool, and only such a one is freed at the end.
pooled_logical::pooled_logical(logical_request *given) : lreq_(given ? given : alloc_logical_request()), owned_(!given)
{}

pooled_logical::~pooled_logical()
{
    if (owned_)
        free_logical_request(lreq_);
}

}  // namespace tarvo
