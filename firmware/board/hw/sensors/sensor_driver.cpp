// How the driver of a sensor chip reaches the chip's registers.
#include "firmware/board/hw/sensors/sensor_driver.h"

#include "firmware/board/hal_varkel/i2c.h"

namespace tarvo {

bool sensor_read_registers(const sensor_device &device, u8 first, u32 length, void *buffer)
{
    return HAL_API_I2C_Direct_Read(&device.i2c, device.register_offset + first, length, buffer) == length;
}

bool sensor_write_registers(const sensor_device &device, u8 first, u32 length, const void *buffer)
{
    return HAL_API_I2C_Direct_Write(&device.i2c, device.register_offset + first, length, buffer) == length;
}

}  // namespace tarvo
