// The firmware's record of one host command, from its arrival to its completion.
#pragma once
#include "firmware/protocol/ciss.h"

namespace tarvo {

// The status bits of the finished logical request, and one for a command that never became a request.
enum ciss_error_data_bits : u8 {
    ERROR_DATA_PARSE_REFUSED = 0x01,
    ERROR_DATA_REMARK = 0x02,
    ERROR_DATA_MEDIUM_ERROR = 0x04,
    ERROR_DATA_BAD_REQUEST = 0x10,
    ERROR_DATA_INVALID_REQUEST = 0x20,
};

// The firmware's record of one host command.
struct alignas(64) listbuff {
    CommandList_struct *command;
    u64 host_address;  // of the command list
    listbuff *next;    // in the inbound list
    u8 error_data_flags;
    bool answered_by_parser;  // it made no request, yet did not refuse the command
    ErrorInfo error_info;     // staged here, and copied to the host at completion
};

}  // namespace tarvo
