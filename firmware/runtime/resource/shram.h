// SHRAM: the first 8 MiB of the shared RAM region, for small things that a device must reach.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/types.h"

namespace tarvo {

constexpr size_t SHRAM_BYTES = 8 * MiB;

// The start of the shared RAM region.
extern u8 *SHRAM_START;

os_status SHRAM_Init();

// Task context: waits until a block fits, without the global lock. Blocks are aligned to 8 bytes.
void *SHRAM_Alloc(size_t bytes);

// Any context.
void *SHRAM_Alloc_No_Wait(size_t bytes);
void SHRAM_Free(void *block);
u32 SHRAM_BlockBytes(const void *block);
u32 SHRAM_Avail();
void SHRAM_Info();  // nothing calls it

}  // namespace tarvo
