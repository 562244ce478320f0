// Asking the shelves how they are.
#pragma once
#include "platform/types.h"

namespace tarvo {

// For a task that may wait for drives. Reads the shelf's status and reports what has changed. A processor that fails
// at this three times in a row is given up.
void ses_read_status_page(u32 box);

// Background task: the first for every shelf, once a minute; the second for those that someone has asked for.
void ses_check_status_page();
void ses_check_wanted_status_pages();

// Any context.
void ses_poll_soon(u32 box);

}  // namespace tarvo
