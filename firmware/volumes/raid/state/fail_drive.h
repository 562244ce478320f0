// Takes a drive out of service, and what leads up to that.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

// In certification mode a drive that would have been failed runs a self-test, which the background task watches.
extern shared<u8> dst_running[MAX_DRIVES];
extern shared<u32> dst_start_time[MAX_DRIVES];

// Background task: the drive has predicted its own failure.
void predictive_fail_drive(unsigned drive);

// Whether a spare has the drive's data wherever it is a good member.
bool can_mark_drive_failed(unsigned drive);

// Task context. Stops the motor, without waiting for it.
void stop_failing_drive(unsigned drive, logical_request *lreq, preq_struct *preq);

}  // namespace tarvo
