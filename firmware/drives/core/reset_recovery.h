// After a bus reset an adapter rests for some seconds, then each drive must answer a test before it gets I/O again.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/drives/hooks.h"

namespace tarvo {

extern shared<u8> bus_reset_retry_counter;

// Owns the tests, the only requests that reach a drive with `reset_check_pending`.
extern logical_request *bus_reset_recovery_logical;

void adapter_restart_init();

// Ends the recovery when no adapter rests and no test is unanswered.
void check_reset_recovery_complete();
bool reset_recovery_requests_pending(u32 adapter);

}  // namespace tarvo
