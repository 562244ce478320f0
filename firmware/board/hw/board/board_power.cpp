// Sums over the board's power sensors.
#include "firmware/board/hw/board/board_power.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/sensors.h"

namespace tarvo {
namespace {

constexpr u32 POWER_UNKNOWN = 0xFFFFFFFF;

int next_power_sensor(u32 start)
{
    return sensor_lookup(SENSOR_CLASS_POWER, SENSOR_LOCATION_ANY, 0, start);
}

int sum_power(s32 (*reading_of)(u32 sensor), u32 without_sensors, u32 *total)
{
    int sensor = next_power_sensor(0);
    if (sensor < 0) {
        *total = without_sensors;
        return -1;
    }

    for (*total = board_static_power(); sensor >= 0; sensor = next_power_sensor(sensor + 1)) {
        const s32 reading = reading_of(sensor);
        if (reading == SENSOR_READ_FAILED) {
            *total = POWER_UNKNOWN;
            return -1;
        }
        *total += reading;
    }
    return 0;
}

}  // namespace

int board_total_power(u32 *total)
{
    return sum_power(sensor_last_reading, POWER_UNKNOWN, total);
}

int board_total_power_maximum(u32 *total)
{
    return sum_power(sensor_maximum, 0, total);
}

int board_total_power_threshold(s32 *threshold)
{
    *threshold = -1;
    return -1;
}

}  // namespace tarvo
