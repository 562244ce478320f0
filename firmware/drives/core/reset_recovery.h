// After a bus reset an adapter rests for some seconds, then each drive must answer a test before it gets I/O again.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

// Seconds for which each adapter, by root index, still takes no I/O. The heartbeat counts down that of adapter 0,
// the only one that is ever reset.
extern shared<u8> bus_reset_delay_counter[];
extern shared<u8> bus_reset_retry_counter;

// Owns the tests, the only requests that reach a drive with `reset_check_pending`.
extern logical_request *bus_reset_recovery_logical;

void adapter_restart_init();

// Before the port driver resets the adapter.
void handle_adapter_reset(u32 adapter);

// When the delay has run out: sends the tests, and restarts the drives that need none.
void start_reset_recovery(u32 adapter);

// Ends the recovery when no adapter rests and no test is unanswered.
void check_reset_recovery_complete();
bool reset_recovery_requests_pending(u32 adapter);

// Set the queues of idle drives going again after the cause of a refusal has gone.
void restart_device(u32 drive);
void restart_adapter(u32 adapter);

}  // namespace tarvo
