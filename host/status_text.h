// How a command ended, in words.
#pragma once
#include <string>

#include "platform/types.h"

namespace tarvo::host {

// `sense_code` is 0xKKCCQQ. Each is empty for success.
std::string describe_scsi_status(u8 opcode, u8 status, u32 sense_code);
std::string describe_host_byte(u8 host_byte);
std::string describe_ciss_status(u16 command_status);

}  // namespace tarvo::host
