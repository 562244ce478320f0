// Stand-in: the sensor registry. No board of either family has a sensor, so it is always empty.
#include "firmware/board/hw/board/sensors.h"

namespace tarvo {

void sensor_init() {}

hal_status sensor_register_init(u8 count)
{
    return count == 0 ? HAL_OK : HAL_UNAVAILABLE;
}

hal_status sensor_register(const board_sensor_entry *entry, u32 index)
{
    return HAL_UNAVAILABLE;
}

hal_status sensor_start()
{
    return HAL_UNAVAILABLE;
}

int sensor_lookup(u32 sensor_class, u32 location, u16 flags, u32 start)
{
    return -1;
}

s32 sensor_last_reading(u32 index)
{
    return SENSOR_READ_FAILED;
}

s32 sensor_maximum(u32 index)
{
    return SENSOR_READ_FAILED;
}

void show_sensor_board_config_info(const board_sensor_entry *entry) {}

}  // namespace tarvo
