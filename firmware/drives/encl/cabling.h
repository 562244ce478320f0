// Whether the shelves are cabled in a way that is supported, and the numbers that their cabling gives them. For a task
// that may wait for drives, without the global lock.
#pragma once

namespace tarvo {

// For discovery. Says on the console what is wrong.
[[nodiscard]] bool SAS_cabling_is_valid();

// Gives each shelf its connector and its number there, and shows a new number on the shelf.
void update_box_on_port();

// update_box_on_port, and then a report of the cabling that works but isn't as redundant as it seems.
void update_box_cabling_status();

}  // namespace tarvo
