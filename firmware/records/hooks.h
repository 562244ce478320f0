// All that the floors below may tell the records, or ask of them.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// ---- The heap asks whether it may sleep while it waits for memory.

extern shared<u8> startup_complete;  // Init_Task is done

// ---- A task that is about to wait for a pool asks whether the host's requests, which may have emptied it, can go on.

bool rebuild_may_hold_host_back();

// ---- The console tells the health log what it prints, and keeps the host's view of the controller alive.

// Takes a copy of every piece of console output.
void bb_sob_put_data(u32 length, const char *text);

// The active transport's heartbeat, for a long print that keeps the Heartbeat task from running.
void host_transport_heartbeat();

}  // namespace tarvo
