// Stand-in: the drives' LEDs. No bay has any, so every update is done as soon as it is asked for.
#include "firmware/drives/encl/drive_leds.h"

namespace tarvo {
namespace {

blink_record blink;

}  // namespace

blink_record *blink_data = &blink;
shared<u8> led_update_needed;

void encl_init() {}

void update_drive_leds(u32 drive)
{
    led_update_needed = 0;
}

void update_drive_leds_in_background() {}

void ses_drive_locate_led() {}

}  // namespace tarvo
