// What the SPD EEPROM says of the cache module's memory. Task context, without the global lock.
#pragma once
#include <span>

#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

// HAL_UNAVAILABLE when the SPD can't be read, or describes neither DDR3 nor DDR4.
hal_status dram_init();

// Any context. 0 when the SPD doesn't tell.
u32 dram_dimm_size_MiB();

// False unless the buffer was filled. Only DDR3 has room for the last two.
[[nodiscard]] bool dram_spd_read(u32 offset, std::span<u8> buffer);
[[nodiscard]] bool dram_signature(std::span<u8> buffer);
[[nodiscard]] bool dram_mfg_info(std::span<u8> buffer);

}  // namespace tarvo
