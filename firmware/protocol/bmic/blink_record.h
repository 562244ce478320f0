// The data of BLINK_DRIVE_LEDS and SENSE_BLINKING.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

// What is asked of a drive. Both read tests together read at random.
constexpr u8 BLINK_LOCATE = 0x01;
constexpr u8 BLINK_TEST_READ_ENDS = 0x02;
constexpr u8 BLINK_TEST_READ_THIRDS = 0x04;
constexpr u8 BLINK_TEST_REWRITE = 0x08;
constexpr u8 BLINK_TESTS = BLINK_TEST_READ_ENDS | BLINK_TEST_READ_THIRDS | BLINK_TEST_REWRITE;

// The host counts both times in tenths of a second, the controller's own copy in ticks.
struct blink_record {
    le32 duration;  // 0 when nothing blinks
    le32 elapsed;
    u8 basic_map[MAX_DRIVES];
    u8 reserved[224];
    le16 extended_map_offset;  // of a map that counts instead, in the host's data; or 0
    le16 extended_map_count;
    le32 reply_length;
    le32 reply_map_offset;
    u8 drive[MAX_DRIVES];  // what is in effect
};
static_assert(sizeof(blink_record) == 308 && offsetof(blink_record, drive) == 276);

}  // namespace tarvo
