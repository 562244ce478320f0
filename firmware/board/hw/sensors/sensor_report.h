// The sensors as the console shows them.
#pragma once
#include "firmware/board/hw/sensors/sensors.h"

namespace tarvo {

// All that the registry knows of the sensor; of one whose chip did not answer, only that it has failed.
void sensor_show_info(u32 index);

void show_sensor_board_config_info(const board_sensor_entry *entry);

// Task context: each row is a fresh reading.
void sensor_show_table_head(const char *unit);
void sensor_show_table_row(u32 index);
void sensor_show_table(sensor_class_code kind);

}  // namespace tarvo
