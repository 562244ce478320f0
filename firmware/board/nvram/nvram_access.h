// Reading and writing an NVRAM whole, with its checksums.
#pragma once
#include "firmware/board/halapi/nv_device.h"

namespace tarvo {

enum [[nodiscard]] nvram_status : int;
enum nvram_status : int { NVRAM_OK = 0, NVRAM_FAILED = -1 };

// Task context, without the global lock. Returns the size of the device's image (4096 for the local NVRAM, 80 for the
// SPD, else 256), or 0 with the image zeroed when it can't be read or is damaged.
[[nodiscard]] u32 I2C_ReadDevice(u32 handle, void *buffer);

// Sets the image's checksums and writes it, unless the device already holds it. Returns the bytes written, 0 on
// failure. It sleeps; with the global lock held the write is left to process_deferred_i2c_writes instead.
[[nodiscard]] u32 I2C_WriteDevice(u32 handle, void *image);

}  // namespace tarvo
