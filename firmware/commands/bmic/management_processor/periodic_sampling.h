// Commands from the server's management processor, which are polled from memory that it shares with the controller.
#pragma once
#include "firmware/base/records.h"
#include "firmware/commands/hooks.h"

namespace tarvo {

// For OBEL_INIT: takes its control word, and afterwards lets a whole interval pass before the next poll.
void periodic_sampling_configure(u32 control);
void periodic_sampling_reset_timer();

void periodic_sampling_cfgtable_updated(u32 control);

// Polling pauses between these two.
void periodic_sampling_flush_received();
void periodic_sampling_flush_completed();

// For the parser, of a command from the window: it has one descriptor at most, and that names a part of the window.
bool obel_command_keeps_to_window(const CommandList_struct *command);

}  // namespace tarvo
