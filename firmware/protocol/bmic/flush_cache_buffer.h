// What the host sends with FLUSH_CACHE.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u8 POWER_ACTION_NONE = 0;
constexpr u8 POWER_ACTION_SHUTDOWN = 4;  // the driver is going away
constexpr u8 POWER_ACTION_POWER_OFF = 6;

// The host may send less than all of it: the rest reads as zero.
struct flush_cache_buffer {
    u8 disable_flag;  // 1 keeps write-back caching off afterwards
    u8 system_power_action;
    u8 unused[30];
};
static_assert(sizeof(flush_cache_buffer) == 32);

}  // namespace tarvo
