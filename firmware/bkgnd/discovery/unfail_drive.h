// Takes a failed drive back into service as if it had just been plugged in.
#pragma once
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// For the console. STATUS_FAILED when the drive did not start, STATUS_INVALID when it is no candidate.
[[nodiscard]] request_status unfail_drive(unsigned drive);

}  // namespace tarvo
