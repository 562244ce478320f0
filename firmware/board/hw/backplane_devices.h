// The I2C devices that the backplanes on the internal connectors may have.
#pragma once
#include "firmware/board/halapi/nv_device.h"

namespace tarvo {

constexpr unsigned MAX_I2C_SIGNAL_GROUPS = 4;

// By backplane handle: two NVRAMs for each group, then eight carriers for each, then a microcontroller for each.
constexpr unsigned BACKPLANE_DEVICE_COUNT = 44;
struct backplane_device_table {
    nv_device devices[BACKPLANE_DEVICE_COUNT];
};
extern backplane_device_table i2c_backplane_devices;

}  // namespace tarvo
