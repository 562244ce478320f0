// SENSE_EXP_ABILITY: whether this controller can transform volumes, and which.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/wire.h"

namespace tarvo {

// More drives, fewer drives, a larger size, another level and another strip size.
constexpr u32 EXPAND_EVERY_WAY = 0x1F;

enum class unit_expandability : u8 { expandable = 0, unused = 1, failed = 2 };

struct expand_ability_reply {
    le32 abilities;
    le32 buffer_KiB;
    unit_expandability first_units[32];  // for older tools
    le16 offset_to_units;
    le16 units_covered;
    le32 total_length;
    le32 fixed_length;
    unit_expandability units[MAX_UNITS];
};
static_assert(sizeof(expand_ability_reply) == 116 && offsetof(expand_ability_reply, units) == 52);

}  // namespace tarvo
