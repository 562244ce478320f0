// How often a failed request is retried. There are three stages, and each begins when the one before has given up.
#pragma once
#include "platform/types.h"

namespace tarvo {

// 1. `drive_request_retry` sends the drive request again at once; a bad block gets only the first of these retries.
// preq_struct::retry_count starts here and counts down, so a request that still has this many is on its first try.
constexpr u8 DRIVE_REQUEST_RETRIES = 2;
constexpr u8 ENCLOSURE_RETRIES = 4;  // instead, for the firmware's own commands to an enclosure processor

// 2. The Error task repeats it in `process_errors`, as often as the kind of error deserves. Each kind counts up to one
// of these.
constexpr u8 RECOVERY_RETRIES = 2;
constexpr u8 RETRIES_AFTER_ABORT = 3;
constexpr u8 RETRIES_AFTER_BUS_RESET = 5;

// 3. A logical request that ends with STATUS_RETRY is mapped and executed again as a whole.
// logical_request::retry_count starts here and counts down.
constexpr u8 LOGICAL_RETRIES = 3;

}  // namespace tarvo
