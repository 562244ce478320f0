// The management commands that describe the controller and one of its devices.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Replies with identify_controller_reply.
handler_result bmic_identify_controller(logical_request *lreq);

// Replies with identify_physical_drive_reply.
handler_result bmic_identify_physical_drive(logical_request *lreq);

// What the host is told about why the drive has failed.
failure_reason last_failure_reason_of(unsigned drive);

}  // namespace tarvo
