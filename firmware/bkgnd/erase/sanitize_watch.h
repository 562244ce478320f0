// Starting a drive's own sanitize, and following it to its end.
#pragma once
#include "firmware/protocol/bmic/erase_buffer.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Says so on the console when the drive lacks the method that the word names.
[[nodiscard]] bool supports_sanitize(unsigned drive, erase_word asked);

// Task context, with background work suspended.
[[nodiscard]] request_status start_sanitize(unsigned drive, erase_word asked);

// Background task, on every pass. Asks the drives whose time has come.
void watch_sanitizing_drives(u32 now);

}  // namespace tarvo
