// What the start has found out, and how far it has come.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/records/hooks.h"

namespace tarvo {

struct orom_data;

// Bits of sw_raid_feature_flags.
constexpr u16 FEATURE_SOFTWARE_RAID = 0x0008;
constexpr u16 FEATURE_ASKED_BY_OPTION_ROM = 0x0010;
constexpr u16 FEATURE_CACHE_MODULE_UP = 0x0020;
constexpr u16 FEATURE_I2C_WORKING = 0x0040;
constexpr u16 FEATURE_WRITE_CACHE_SUPPORTED = 0x0200;
constexpr u16 FEATURE_CACHE_MODULE_MEMORY = 0x0400;

extern shared<u16> sw_raid_feature_flags;
extern shared<u8> parse_ready_to_accept_cmd;  // discovery and the loading of the configuration are done
extern orom_data *optrom_passed_info;         // all zero when the option ROM has left none

}  // namespace tarvo
