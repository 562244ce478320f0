// Locating drives: their LEDs blink, and on request the background task keeps them busy with a test.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

extern shared<u8> drive_test_needed;

// Background task. Ends the blinking and the tests when their time is up.
void expire_blinking(u32 now);

// Background task: one cycle of the requested tests.
void background_drive_test();

u64 rand64();

// Management commands.
handler_result bmic_blink_drive_leds(logical_request *lreq);
handler_result bmic_sense_blinking_drive_leds(logical_request *lreq);

}  // namespace tarvo
