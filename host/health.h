// What the controller knows of its disks' health, and the log of what has happened to it.
#pragma once
#include <optional>
#include <vector>

#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/drive_error_entry.h"
#include "firmware/protocol/events.h"

namespace tarvo::host {

// Over the disk's life, or since the start. Nothing for a disk of which the controller shows none.
std::optional<monitor_reply> drive_counters(unsigned drive, monitor_copy copy = MONITOR_SAVED);

drive_error_log drive_errors(unsigned drive);

// Asks the disk itself, which the controller does only every few minutes.
bool disk_predicts_failure(unsigned drive);

// Oldest first. The log is kept with the configuration, so without a volume there is none.
std::vector<event_notify_record> kept_events();

}  // namespace tarvo::host
