// The background task's side of the LEDs: works out what each marked bay is to show, and sends it there.
#pragma once

namespace tarvo {

// Without the global lock. Also ends a blinking whose time is up.
void serve_drive_leds();

}  // namespace tarvo
