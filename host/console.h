// The controller's debug console: lines go in through the proc file, and the answer shows in the kernel log.
#pragma once
#include "host/transport.h"
#include "platform/kernel.h"

namespace tarvo::host {

// Sends the kernel log to `sink`, and lets a log_listener listen in.
void route_kernel_log(log_sink sink);

// Collects the lines of the log while it lives. One at a time.
class log_listener {
public:
    log_listener();
    ~log_listener();
    log_listener(const log_listener &) = delete;

    std::string heard() const;
};

// Whether this line of the log is the one with which the firmware stops for good.
bool announces_lockup(std::string_view line);

// Types the line and gives the text that follows it. One caller at a time. The firmware runs the line when its
// background work leaves time for that, which a disk that has gone silent can put off by more than the usual patience.
outcome run_console_line(const std::string &line, std::string &answer, u64 patience_ns = 30 * NS_PER_SECOND);

}  // namespace tarvo::host
