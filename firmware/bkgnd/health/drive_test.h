// Locating drives: their LEDs blink, and on request the background task keeps them busy with a test.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

extern shared<u8> drive_test_needed;

// Background task: one cycle of the requested tests.
void background_drive_test();

}  // namespace tarvo
