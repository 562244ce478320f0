// The image of the local NVRAM on its device. It spans many pages, so a loss of power may leave a copy half written.
// The other one is whole then, if the board has two.
#pragma once
#include "platform/types.h"

namespace tarvo {

// For I2C_ReadDevice and I2C_WriteDevice, which say what these return.
[[nodiscard]] u32 read_local_nvram(void *image);
[[nodiscard]] u32 write_local_nvram(u8 *image);

}  // namespace tarvo
