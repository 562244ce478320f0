// The record that is left on a drive when it fails or is erased, for whoever repairs it.
#pragma once
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Task context; uses the task's own request. A drive that the host runs itself is left alone, and that is no failure.
[[nodiscard]] request_status save_failed_drive_acl_data(unsigned drive, failure_reason reason);

}  // namespace tarvo
