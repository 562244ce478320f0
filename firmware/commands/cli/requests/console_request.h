// A command typed at the console ("bmic", "ciss"): the Parse task executes it between two of the host's, while the
// background task, which runs the console, sleeps until it has ended.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Background task. False when the firmware is stopping, which wakes every task: the request may still be in use.
bool run_in_parse_task(logical_request *lreq);

// Parse task, between two commands. Does nothing unless a request waits.
void run_console_request();

}  // namespace tarvo
