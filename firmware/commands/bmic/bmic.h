// The management command set (BMIC): the table of its commands. Their handlers are written with handler.h.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

enum bmic_direction : u8 { BMIC_NO_DATA = 1, BMIC_TO_HOST = 2, BMIC_FROM_HOST = 4, BMIC_BOTH_WAYS = 6 };

constexpr unsigned BMIC_OPCODES = 256;
constexpr unsigned BMIC_NO_OPCODE = 256;

handler_result execute_bmic_request(logical_request *lreq);

// Units 64 to 127 are for two commands only.
bool valid_bmic_unit(const logical_request *lreq);

// For an opcode above 255 these answer false, "", 0 or BMIC_NO_OPCODE.
bool bmic_command_supported(unsigned opcode);
bool bmic_command_is_read_or_write(unsigned opcode);
const char *bmic_command_to_ascii(unsigned opcode);
unsigned bmic_get_data_direction(unsigned opcode);
unsigned bmic_matching_sense_command(unsigned opcode);  // the one that reads back what this one sets

// Ignores case. BMIC_NO_OPCODE when no command has the name.
unsigned bmic_ascii_to_command(const char *name);

// Says so on the console when it is not.
[[nodiscard]] bool bmic_is_transfer_length_correct(u8 opcode, u32 subcommand, u16 given_bytes, u16 needed_bytes);

// Ends the request as an invalid command that has sense data too.
void bmic_set_cmd_error(logical_request *lreq, u8 sense_key, u8 asc, u8 ascq);

}  // namespace tarvo
