// Sums over the board's power sensors.
#include "firmware/board/hw/board/board_power.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/sensors/sensors.h"

namespace tarvo {
namespace {

constexpr u32 POWER_UNKNOWN = 0xFFFFFFFF;

int next_power_sensor(u32 start)
{
    return sensor_lookup(SENSOR_CLASS_POWER, SENSOR_LOCATION_ANY, {}, start);
}

hal_status sum_power(s32 (*reading_of)(u32 sensor), u32 without_sensors, u32 *total)
{
    int sensor = next_power_sensor(0);
    if (sensor < 0) {
        *total = without_sensors;
        return HAL_UNAVAILABLE;
    }

    for (*total = board_static_power(); sensor >= 0; sensor = next_power_sensor(sensor + 1)) {
        const s32 reading = reading_of(sensor);
        if (reading == SENSOR_READ_FAILED) {
            *total = POWER_UNKNOWN;
            return HAL_UNAVAILABLE;
        }
        *total += reading;
    }
    return HAL_OK;
}

}  // namespace

hal_status board_total_power(u32 *total)
{
    return sum_power(sensor_last_reading, POWER_UNKNOWN, total);
}

hal_status board_total_power_maximum(u32 *total)
{
    return sum_power(sensor_maximum, 0, total);
}

hal_status board_total_power_threshold(s32 *threshold)
{
    *threshold = -1;
    return HAL_UNAVAILABLE;
}

}  // namespace tarvo
