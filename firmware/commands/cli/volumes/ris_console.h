// The configuration record on the console.
#pragma once
#include "firmware/commands/hooks.h"
#include "platform/types.h"

namespace tarvo {

// Registers the "ris" commands, "test has_ris" and "test raid_offload".
void ris_print_init();

}  // namespace tarvo
