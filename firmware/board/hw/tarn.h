// The driver of the flash-backed cache module, and of the temperature sensor on its super-capacitor.
// Task context, without the global lock.
#pragma once
#include <span>

#include "firmware/board/hw/cache_module.h"
#include "firmware/board/hw/sensors/sensor_driver.h"

namespace tarvo {

// Reads who made the module's parts.
cache_module_driver tarn_init();

// The microcontroller's registers.
[[nodiscard]] bool tarn_read_reg(u8 first, std::span<u8> bytes);
[[nodiscard]] bool tarn_write_reg(u8 first, std::span<const u8> bytes);  // nothing calls it

bool tc_cap_present();
extern const sensor_driver tc_scap_temp_api;

}  // namespace tarvo
