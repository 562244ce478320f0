// Asking for the LEDs of the bays to be brought up to date, and the blinking by which an operator finds a drive.
//
// A backplane or a shelf may be slow or hang, so nobody writes LEDs himself. He marks the drives, in any context and
// with or without the global lock, and the background task does the rest (bkgnd/bays/led_pass.h).
#pragma once
#include "firmware/base/shared.h"
#include "firmware/drives/hooks.h"
#include "firmware/protocol/bmic/blink_record.h"

namespace tarvo {

// The blink record and the tick at which its time began. Under the global lock.
extern blink_record *blink_data;
extern u32 blink_start_time;

// At the start, before any box is built.
void encl_init();

// Some drive is marked.
extern shared<u8> led_update_needed;

// Marks every drive that is present.
void update_drive_leds_in_background();

// Marks every bay of the box, the empty ones too. The second does so only if the box has `leds_lost`; otherwise the
// bays get another try whose carrier was silent when its LEDs were last to be written.
void rewrite_box_leds(u32 box);
void rewrite_lost_leds(u32 box);

// After a change of the blink record: marks every drive that is in its bay, whether it works or not.
void update_locate_leds();

}  // namespace tarvo
