// Erase and sanitize of drives and volumes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/volumes/erase_progress.h"

namespace tarvo {

void erase_restart();

// Background task: one step.
void erase(u32 now);

// An erase word with its percentage counted over all passes, as the host is shown it.
u16 erase_adjust_percent_complete(u16 word);

}  // namespace tarvo
