// The registry of the board's temperature and power sensors.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

struct board_sensor_entry;

enum sensor_class_code : u32 { SENSOR_CLASS_TEMPERATURE, SENSOR_CLASS_POWER, SENSOR_CLASS_ANY };
constexpr u32 SENSOR_LOCATION_ANY = 6;
constexpr u32 OCSD_LOCATION_NONE = 7;
constexpr s32 SENSOR_READ_FAILED = -1;

void sensor_init();

hal_status sensor_register_init(u8 count);
hal_status sensor_start();

// These two return a sensor's index, or -1.
hal_status sensor_register(const board_sensor_entry *entry, u32 index);
int sensor_lookup(u32 sensor_class, u32 location, u16 flags, u32 start);

s32 sensor_last_reading(u32 index);
s32 sensor_maximum(u32 index);

void show_sensor_board_config_info(const board_sensor_entry *entry);

}  // namespace tarvo
