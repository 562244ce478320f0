// What a drive's error calls for: another try, a reset, a spin-up, or the end of the drive. And the commands that
// recovery sends of its own accord.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

enum class [[nodiscard]] retry_outcome{
    succeeded,  // the request is left at STATUS_RECOVERED
    gave_up,    // at STATUS_FAILED, or at STATUS_RECOVERED when its error was only a remark
};

// Error task. Retries `failed` through `scratch` for as long as its errors allow, and may fail the drive. `volume` may
// be null.
retry_outcome process_errors(preq_struct *failed, logical_data *volume, preq_struct *scratch);

// Error task. One retry. Returns its status; its error and sense are left in `failed`.
[[nodiscard]] request_status retry_request(preq_struct *failed, preq_struct *scratch);

// Error task. One retry of some blocks of a write. Its error and sense stay in `scratch`.
[[nodiscard]] request_status retry_part_of_write(preq_struct *failed, preq_struct *scratch, u64 first, u32 count);

void recover_spin_up_drive(preq_struct *failed, preq_struct *scratch, u8 *buffer);
[[nodiscard]] request_status rezero_unit(preq_struct *failed, preq_struct *scratch);

// A command on the Error task's own pair of requests.
internal_cmd recovery_command(internal_op what, unsigned drive, u64 block, void *buffer, u32 bytes = BLOCK_BYTES);

// Task context. Sends the command until it succeeds or another attempt is pointless. Returns the last status.
constexpr unsigned RECOVERY_ATTEMPTS = 3;
[[nodiscard]] request_status internal_retry(internal_cmd command, unsigned attempts = RECOVERY_ATTEMPTS);

constexpr u8 read_opcode(u64 block, u32 count)
{
    return block + count > UINT32_MAX ? SCSI_READ_16 : SCSI_READ_10;
}

constexpr u8 write_opcode(u64 block, u32 count)
{
    return block + count > UINT32_MAX ? SCSI_WRITE_16 : SCSI_WRITE_10;
}

// Pulled or failed: no command will reach it.
bool device_is_gone(unsigned drive);

// Not a SATA drive, for which the port driver translates only the common commands.
bool has_scsi_command_set(unsigned drive);

// Give a request a CHECK CONDITION that names a block; the second keeps the codes that it has.
void set_block_sense(preq_struct *preq, u8 key, u8 asc, u8 ascq, u64 block);
void set_sense_information(preq_struct *preq, u64 block);

}  // namespace tarvo
