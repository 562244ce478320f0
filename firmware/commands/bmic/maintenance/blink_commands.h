// The host blinks drives' LEDs, and asks which are blinking.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_blink_drive_leds(logical_request *lreq);
handler_result bmic_sense_blinking_drive_leds(logical_request *lreq);

}  // namespace tarvo
