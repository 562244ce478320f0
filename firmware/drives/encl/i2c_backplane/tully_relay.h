// A backplane's microcontroller in a shelf, where the enclosure processor passes commands on to it. Task context.
#pragma once
#include "firmware/protocol/devices/backplane.h"

namespace tarvo {

// A backplane's or a shelf's.
bool box_supports_tully(u32 box);
u32 get_tully_pic_count(u32 box);

// `pic` numbers the microcontrollers of the shelf. True when the command succeeded.
[[nodiscard]] bool reset_tully_pic_exp(u32 box, u8 pic);
[[nodiscard]] bool write_tully_pic_register_exp(u32 box, u8 pic, u8 number, u8 value);
[[nodiscard]] bool get_tully_pic_registers_exp(u32 box, u8 pic, void *buffer, u8 length);
[[nodiscard]] bool tully_set_led_state_exp(u32 drive, bay_leds leds);

// Whether the drive has been active since the last look.
bool get_tully_activity_oneshot_exp(u32 drive);

}  // namespace tarvo
