// The driver of the companion function's I2C master. Task context, with the engine mutex held.
#pragma once
#include "firmware/board/hal_varkel/i2c_entry.h"
#include "firmware/board/halapi/hal_status.h"

namespace tarvo {

// Null when the function stops.
void fenn_i2c_assign_registers_api(u8 *engines, u8 *bte_control, u8 *bte_data);

// HAL_FAILED when the bus can't be brought to rest.
hal_status fenn_i2c_register_setup_api();

bool detect_fenn_i2c_device_api(u8 address);

// Each is one transfer on the selected bus, and returns the bytes that it moved.
[[nodiscard]] u32 fenn_i2c_write_api(const i2c_entry *entry, u32 offset, u32 count, const u8 *data);
[[nodiscard]] u32 fenn_i2c_read_api(const i2c_entry *entry, u32 offset, u32 count, u8 *buffer);

// One byte, through the block-transfer engine.
[[nodiscard]] u32 fenn_i2c_bte_write_api(const i2c_entry *entry, u32 offset, u32 count, const u8 *data);
[[nodiscard]] u32 fenn_i2c_bte_read_api(const i2c_entry *entry, u32 offset, u32 count, u8 *buffer);

}  // namespace tarvo
