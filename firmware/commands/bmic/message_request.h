// CISS messages: resets, scans and task management.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Set for good when a controller reset begins.
extern shared<u8> reset_command_pending;

handler_result bmic_MessageRequest(logical_request *lreq);

// RESET_CONTROLLER. Answers the host, stops the controller and comes back only when the tasks are told to end.
handler_result bmic_reset_command(logical_request *lreq);

}  // namespace tarvo
