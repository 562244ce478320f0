// CISS messages: resets, scans and task management.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// Set for good when a controller reset begins.
extern shared<u8> reset_command_pending;

int bmic_MessageRequest(logical_request *lreq);

// RESET_CONTROLLER. Answers the host, stops the controller and comes back only when the tasks are told to end.
int bmic_reset_command(logical_request *lreq);

}  // namespace tarvo
