// Commands from the server's management processor, which are polled from memory that it shares with the controller.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/commands/hooks.h"

namespace tarvo {

void periodic_sampling_cfgtable_updated(u32 control);

// Polling pauses between these two.
void periodic_sampling_flush_received();
void periodic_sampling_flush_completed();

}  // namespace tarvo
