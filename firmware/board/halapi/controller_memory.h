// The start of the controller's memory and engines, and the controller's reset.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

// Finds the cache's memory, and starts the DMA engine, XRRAM and the backup power. HAL_OK, or the ORed errors.
[[nodiscard]] int XOR_Init_Varkel(bool reinitialize);

// Finds only the read cache's memory. Returns its bytes, or 0.
u32 RAC_Init_Drune();  // nothing calls it

// The PCI function is about to enter this power state.
hal_status HAL_CO_PowerStateChange(u32 state);  // nothing calls it

const char *decode_hal_bad_mem_reason(u8 reason);

// Makes a flash-backed module treat the coming reset as a loss of power, and save the cache.
void controller_pre_reset();

}  // namespace tarvo
