// How the board's tables and the device drivers describe an I2C device.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Buses 5 to 7 lead to the drive backplanes and lie behind a switch on the main bus.
enum i2c_bus_number : u8 {
    I2C_BUS_MAIN = 0,
    I2C_BUS_CARRIER_0 = 5,
    I2C_BUS_CARRIER_1 = 6,
    I2C_BUS_CARRIER_2 = 7,
    I2C_BUS_NONE = 255,
};

// In their 8-bit write form.
enum i2c_address : u8 {
    I2C_ADDRESS_VREF_ASIC = 0x5C,
    I2C_ADDRESS_VREF_DRAM = 0x7C,
    I2C_ADDRESS_CACHE_SENSOR = 0x9A,
    I2C_ADDRESS_BACKPLANE_NVRAM = 0xA0,
    I2C_ADDRESS_BACKPLANE_NVRAM_ALTERNATE = 0xA2,
    I2C_ADDRESS_LOCAL_NVRAM = 0xA4,
    I2C_ADDRESS_BACKUP_CONTROLLER = 0xA6,
    I2C_ADDRESS_CACHE_NVRAM = 0xA8,
    I2C_ADDRESS_SPD = 0xAA,
    I2C_ADDRESS_BOOTSTRAP = 0xAC,
    I2C_ADDRESS_BACKPLANE_CONTROLLER = 0xC0,
    I2C_ADDRESS_FIRST_CARRIER = 0xD0,
    I2C_ADDRESS_LAST_CARRIER = 0xDF,
    I2C_ADDRESS_MUX = 0xE0,
    I2C_ADDRESS_NONE = 0xFF,
};

// The devices of the board itself. The backplanes number theirs apart.
enum i2c_handle : u8 {
    I2C_DEV_NONE = 0,
    I2C_DEV_BOOTSTRAP = 1,
    I2C_DEV_HOST_NVRAM = 2,
    I2C_DEV_CACHE_NVRAM = 3,
    I2C_DEV_SPD_INFO = 4,
    I2C_DEV_ASIC_TEMP_SENSOR = 5,
    I2C_DEV_BOARD_TEMP_SENSOR = 6,
    I2C_DEV_LOCAL_NVRAM = 7,
    I2C_DEV_FBWC_REGISTERS = 8,
    I2C_DEV_DDR_VREF_ASIC = 9,
    I2C_DEV_DDR_VREF_DRAM = 10,
    I2C_DEV_CACHE_MODULE_SENSOR = 11,
    I2C_DEV_MUX = 12,
    I2C_DEV_COUNT,
    I2C_DEV_TEMPORARY = 255,
};

enum nv_device_kind : u32 {
    NV_KIND_REGISTERS = 1,
    NV_KIND_MEMORY = 2,  // an EEPROM, written in pages
    NV_KIND_MICROCONTROLLER = 3,
};

struct nv_device {
    u32 kind;
    u8 bus;
    u8 address;
    u8 offset_bytes;  // 2, or else one
    u8 attr;
    u32 param;  // a time-out in milliseconds, for display only
    u32 size;
    u32 page_size;  // 0 stands for 256
    u32 reserved;
    u32 signal_group;  // tells discovery where to look while `bus` is I2C_BUS_NONE
    u8 attr2;
    u8 nv_present;
    u32 handle;
};

}  // namespace tarvo
