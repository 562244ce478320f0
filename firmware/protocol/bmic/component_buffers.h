// The parameter of COMPONENT_FLASH, and the sub-commands of FIRMWARE_DEBUG with their data.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

enum flash_component : u8 {
    COMPONENT_CACHE_MODULE = 0,
    COMPONENT_CARRIER = 1,
    COMPONENT_BACKPLANE = 2,
    COMPONENT_CARRIER_TOO = 3,
};

constexpr u32 LONGEST_COMPONENT_IMAGE = 61440;

// The target is a drive or a box.
constexpr u32 component_flash_parameter(u8 component, u8 target)
{
    return u32{target} << 24 | u32{component} << 16;
}

// The sub-command is the parameter. What it is about, such as a sensor, a pool or a drive, is the unit.
enum debug_subcommand : u32 {
    DEBUG_OVERRIDE_SENSOR = 1,
    DEBUG_READ_SENSOR = 2,
    DEBUG_STATIC_POWER = 3,
    DEBUG_SET_SENSOR_FAILURES = 4,  // to byte 9 of the CDB
    DEBUG_MEMORY = 5,
    DEBUG_POWER_TEST_STATIC = 6,
    DEBUG_POWER_TEST_STATE = 7,
    DEBUG_POWER_TEST_STATELESS = 8,
    DEBUG_MAX_BANDWIDTH = 16,
    DEBUG_RUN_BANDWIDTH_TESTS = 17,
    DEBUG_NEW_POWER_SETTING = 18,
    DEBUG_CLEAR_BANDWIDTHS = 19,
    DEBUG_LINK_RATES = 20,
    DEBUG_DRIVE_BANDWIDTH = 21,
    DEBUG_OVERRIDE_BANDWIDTH = 22,
    DEBUG_PHY_COUNT = 23,
};

enum : u32 { OVERRIDE_NONE, OVERRIDE_SET, OVERRIDE_ADD, OVERRIDE_SUBTRACT };

struct debug_sensor_override {
    le32 index;
    le32 mode;
    le32 value;
};

struct debug_sensor_reply {
    char name[32];
    le32 location;
    le32 maximum;
    le32 last_reading;
    le32 sensor_class;
    le32 reading;
    le32 read_failures;
    le32 ocsd_location;
};
static_assert(sizeof(debug_sensor_reply) == 60);

struct debug_memory_reply {
    le32 size;
    le32 available;
    le32 used;
    le32 used_percent;
    le32 largest;
    le32 sector_bytes;  // of XRRAM
};

struct debug_link_rates_reply {
    u8 rate[24];  // by logical phy
};

struct debug_bandwidth_reply {
    struct triple {
        le32 reading;
        le32 test_state;
        u8 link_limiting_rate;
        u8 reserved[3];
    } in_memory, on_drive;
};
static_assert(sizeof(debug_bandwidth_reply) == 24);

}  // namespace tarvo
