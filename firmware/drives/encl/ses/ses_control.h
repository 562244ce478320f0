// All that the controller tells a shelf: its LEDs, its number and its drives' temperatures.
//
// Each control page is put together afresh, and selects only the elements that it is about. So a module that takes over
// needs nothing from the last one, and nothing that the shelf has said comes back to it as an order.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Background task, once the drives' LED states are up to date. Sends the slots of each shelf in which they have
// changed.
void ses_led_commit_all();

// Background task, once a minute.
void ses_send_drive_temp_data();

// For a task that may wait for drives. Shows the box's number on whichever display the shelf has.
void ses_show_box_number(u32 box);

}  // namespace tarvo
