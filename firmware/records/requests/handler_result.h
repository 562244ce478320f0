// What the handler of a SCSI or management command says has become of its request.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Who completes the request. How the command went is in the request's status.
enum class [[nodiscard]] handler_result{
    HANDLER_IN_FLIGHT,  // the handler sees to it, and the request may be gone already
    HANDLER_FINISHED,   // the caller completes it now
};
using enum handler_result;

// Runs in a task and may sleep. Reaches the host's buffer only through MEM_SGHostCopy, and leaves its result in the
// request's status.
using command_handler = handler_result (*)(logical_request *lreq);

}  // namespace tarvo
