// The parameter of I2C_NVRAM_PASSTHRU, and the data of CLEAR_CONFIG.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// From the first signal group on: a backplane's NVRAM or, on an external connector, the cable's.
enum nvram_id : u8 {
    NVRAM_ID_LOCAL = 0,
    NVRAM_ID_HOST = 1,
    NVRAM_ID_CACHE = 2,
    NVRAM_ID_BOOTSTRAP = 3,
    NVRAM_ID_FIRST_GROUP = 4,
    NVRAM_ID_COUNT = 8,
};

constexpr u32 NVRAM_PASSTHRU_WRITES = 1 << 16;

constexpr u32 nvram_passthru_parameter(u8 id, bool write, u16 offset)
{
    return u32{id} << 24 | (write ? NVRAM_PASSTHRU_WRITES : 0) | offset;
}

constexpr u32 FACTORY_NVRAM_BYTES = 256;

enum : u32 { CLEAR_VOLUMES = 0x1, CLEAR_UNUSED_RECORDS = 0x2 };
constexpr u32 CLEAR_EVERY_DRIVE = 0xFFFFFFFF;

struct clear_config_buffer {
    le32 action_bits;
    le32 drive;  // whose record is to go
};

}  // namespace tarvo
