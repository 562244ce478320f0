// The controller's debug console: lines go in through the proc file, and the answer shows in the kernel log.
#pragma once
#include "host/transport.h"
#include "platform/kernel.h"

namespace tarvo::host {

// Sends the kernel log to `sink`, and lets run_console_line listen in.
void route_kernel_log(log_sink sink);

// Types the line and gives the text that follows it. One caller at a time.
outcome run_console_line(const std::string &line, std::string &answer);

}  // namespace tarvo::host
