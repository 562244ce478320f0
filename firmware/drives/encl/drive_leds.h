// The LEDs of the drive bays, and the blinking by which an operator finds a drive.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/shared.h"
#include "firmware/drives/hooks.h"

namespace tarvo {

constexpr u8 BLINK_LOCATE = 0x01;

// Also the data of the two blink commands. Changed under the global lock.
struct blink_record {
    u32 duration;  // in ticks; 0 when nothing blinks
    u32 elapsed;
    u8 basic_map[MAX_DRIVES];
    u8 reserved[224];
    u16 extended_map_offset;
    u16 extended_map_count;
    u32 reply_length;
    u32 reply_map_offset;
    u8 drive[MAX_DRIVES];
};
static_assert(sizeof(blink_record) == 308 && offsetof(blink_record, drive) == 276);

extern blink_record *blink_data;
void encl_init();

// Asks the background task to call update_drive_leds(ALL_DRIVE_LEDS), which clears it.
extern shared<u8> led_update_needed;

// Any context, with or without the global lock.
void update_drive_leds_in_background();

void ses_drive_locate_led();

}  // namespace tarvo
