// The SCSI target that stands for the volumes and for the controller.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Runs the command's handler.
handler_result execute_scsi_request(logical_request *lreq);

// Refuses the command as an unknown one.
handler_result scsi_invalid_command(logical_request *lreq);

// Any context.
bool scsi_target_opcode_supported(u32 opcode);
bool scsi_opcode_is_read_or_write(u32 opcode);

// ---- Replies.

// Copies the text into a field of fixed width and pads it with blanks. Does nothing for a null pointer.
void scsi_strncpy(void *field, const char *text, size_t width);

// Succeeds without doing anything.
handler_result scsi_no_op(logical_request *lreq);

}  // namespace tarvo
