// Takes a failed drive back into service as if it had just been plugged in.
#pragma once
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// STATUS_FAILED when the drive did not start, STATUS_INVALID when it is no candidate.
[[nodiscard]] request_status unfail_drive(unsigned drive);

// The drive has failed and is still plugged in. The next start tries it again, and finds the volumes that its record
// has.
bool waits_for_next_start(unsigned drive);

}  // namespace tarvo
