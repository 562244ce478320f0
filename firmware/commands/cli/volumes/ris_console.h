// The configuration record on the console.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Registers the "ris" commands, "test has_ris" and "test raid_offload".
void ris_print_init();

// The summary of one unit, or with ANY_UNIT of the whole configuration.
void print_ris(unsigned unit);
void print_ris_all();

}  // namespace tarvo
