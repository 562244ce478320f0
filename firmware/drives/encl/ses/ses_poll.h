// Asking the shelves how they are.
#pragma once
#include "platform/types.h"

namespace tarvo {

// For a task that may wait for drives. Reads the shelf's status and reports what has changed.
void ses_read_status_page(u32 box);

// Background task: the first for every shelf, once a minute; the second for those that someone has asked for. A
// processor that fails at the first three times in a row is given up. The others can follow each other within seconds.
void ses_check_status_page();
void ses_check_wanted_status_pages();

// Any context.
void ses_poll_soon(u32 box);

}  // namespace tarvo
