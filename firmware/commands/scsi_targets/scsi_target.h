// The SCSI target that stands for the volumes and for the controller, and what it knows of every opcode.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

void scsi_init();

// Runs the command's handler.
handler_result execute_scsi_request(logical_request *lreq);

// Refuses the command as an unknown one.
handler_result scsi_invalid_command(logical_request *lreq);

// ---- The opcodes. Any context.

enum scsi_direction : u8 {
    SCSI_DIRECTION_UNKNOWN = 0,
    SCSI_DIRECTION_NONE = 1,
    SCSI_DIRECTION_IN = 2,  // from the device to the host
    SCSI_DIRECTION_OUT = 4,
    SCSI_DIRECTION_BOTH = 6,
};

// What scsi_opcode_to_smgr_flags answers.
constexpr u32 SMGR_DATA_OUT = 0x1;
constexpr u32 SMGR_DATA_IN = 0x2;

constexpr u32 SCSI_OPCODE_COUNT = 256;

bool scsi_target_opcode_supported(u32 opcode);
const char *scsi_opcode_to_ascii(u32 opcode);  // "" when it has no name
u32 scsi_ascii_to_opcode(const char *name);    // SCSI_OPCODE_COUNT when there is none
u8 scsi_opcode_to_data_direction(u32 opcode);
u8 scsi_opcode_to_CDB_length(u8 opcode);  // 0 when it isn't known
u32 scsi_opcode_to_smgr_flags(u32 opcode);
bool scsi_opcode_is_atapi_data_out(u32 opcode);
bool scsi_opcode_is_read_or_write(u32 opcode);

// True when the command must reach the drive even for a block that is known to be bad.
bool scsi_short_circuit_disable_opcode(u32 opcode);

// False, with zeros, for a command that names no blocks, so a caller to whom that is an empty range need not ask.
// Either output may be null.
bool scsi_cdb_to_lba(const u8 *cdb, u64 *lba, u32 *count);

// ---- Replies.

// Fills 18 bytes of fixed-format sense data; `sense` may be null.
void build_internal_scsi_response_data(void *sense, u8 key, u8 asc, u8 ascq);

// Copies the text into a field of fixed width and pads it with blanks. Does nothing for a null pointer.
void scsi_strncpy(void *field, const char *text, size_t width);

// Succeeds without doing anything.
handler_result scsi_no_op(logical_request *lreq);

}  // namespace tarvo
