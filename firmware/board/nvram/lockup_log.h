// What the local NVRAM remembers of lock-ups.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

extern u8 last_lockup_saved;  // the code that clear_last_lockup took out of the NVRAM; under the global lock

// Appends to the lock-up log of the local NVRAM, once that has been loaded.
void log_in_local_nvram(u32 code, u32 leds, u32 detail);

// The code of the lock-up that ended an earlier run, or 0. Still known after clear_last_lockup.
u8 get_last_lockup();
void print_last_lockup();
void clear_last_lockup();

}  // namespace tarvo
