// What the registry asks of the driver of a sensor chip, and how a driver reaches the chip's registers.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "firmware/board/halapi/nv_device.h"

namespace tarvo {

enum sensor_class_code : u32 { SENSOR_CLASS_TEMPERATURE, SENSOR_CLASS_POWER, SENSOR_CLASS_ANY };

struct sensor_device {
    nv_device i2c;
    u32 register_offset;  // added to every register's number
};

// In degrees Celsius. A power sensor has no thresholds, but a calibration.
struct sensor_thresholds {
    u32 dead;
    u32 caution;
    u32 failure_message;
    u32 warning_message;
    u32 max_continuous;
    u32 throttle;
    u32 unthrottle;
    u32 calibration;
};

// The operations sleep: task context, without the global lock. They fail with HAL_UNAVAILABLE.
struct sensor_driver {
    const char *name;
    sensor_class_code sensor_class;
    bool (*present)(const sensor_device &device);
    hal_status (*start)(const sensor_device &device, const sensor_thresholds &thresholds);
    hal_status (*read)(const sensor_device &device, u32 *reading, const sensor_thresholds &thresholds);
    hal_status (*print_config)(const sensor_device &device);
    const char *unit;
    u32 param = 255;  // these two go into the chip's nv_device
    u32 size = 1000;
};

// False unless all the bytes were moved.
[[nodiscard]] bool sensor_read_registers(const sensor_device &device, u8 first, u32 length, void *buffer);
[[nodiscard]] bool sensor_write_registers(const sensor_device &device, u8 first, u32 length, const void *buffer);

}  // namespace tarvo
