// What the I2C layer and the engine driver know of one device.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/board/halapi/nv_device.h"

namespace tarvo {

enum i2c_device_type : u32 { I2C_TYPE_MEMORY, I2C_TYPE_REGISTERS, I2C_TYPE_MUX };
enum i2c_offset_width : u32 { I2C_OFFSET_BYTE, I2C_OFFSET_WORD, I2C_OFFSET_NONE };

struct i2c_entry {
    u8 device_handle;
    i2c_device_type device_type;
    u8 bus;
    u8 address;
    u32 size;
    u32 min_write_offset;  // a write below it draws a warning
    u32 page_boundary;
    i2c_offset_width offset_width;
    const char *label;
    u32 present;  // the last probe was answered
    char version[8] = "Unknown";

    // While a device is being reflashed only the flasher's own requests, known by buffer and offset, reach it.
    shared<u8> flash_in_progress;
    const void *flash_buffer;
    u32 flash_offset;

    bool is_on_main_bus_at(u8 wanted) const { return bus == I2C_BUS_MAIN && address == wanted; }
};

}  // namespace tarvo
