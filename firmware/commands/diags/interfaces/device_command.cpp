/*
 * Turns an operation code into a drive command on a pooled logical request, waits for its end and
 * hands back the status, with a data underrun turned into STATUS_GOOD.
 */
#include "firmware/commands/diags/interfaces/device_command.h"

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

request_status internal_command2(internal_op what, u32 device, u64 block, void *buffer, u32 bytes)
{
    const pooled_logical lreq;
    const drive_commands commands(device, lreq, buffer);
    internal_cmd command = commands.describe(what, bytes);
    command.block = block;

    const request_status status = internal_command_wait(command);
    // The underrun is looked at before the status, so short data neither prints nor fails,
    // whatever the status says.
    if (commands.iop_error() == IOP_DATA_UNDERRUN)
        return STATUS_GOOD;
    if (status != STATUS_GOOD)
        UART_Print(0, "SCSI STATUS = 0x%08X\n", status.bits);
    return status;
}

}  // namespace tarvo
