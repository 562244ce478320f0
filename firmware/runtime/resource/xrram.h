// XRRAM: the transfer and XOR buffers, in sectors of 512 bytes, each with a count of its users.
#pragma once
#include "firmware/runtime/resource/mem_heap.h"

namespace tarvo {

extern shared<u32> alloc_xrram_stall_count;

void set_xrram_start_address(u8 *start);
u32 set_xrram_size_in_bytes(u32 bytes);  // returns the sectors
u8 *get_xrram_start_address();           // nothing calls it
u8 *get_xrram_end_address();             // nothing calls it
u32 get_xrram_size_in_bytes();           // nothing calls it
u32 get_xrram_size_in_sectors();
u32 get_xrram_sector_size_in_bytes();

// The most that one caller may ask for: an eighth of the whole.
u32 get_xrram_max_alloc_size_in_sectors();

void XRRAM_Init();

// Task context: waits until a buffer fits, without the global lock. It takes `references` calls of XRRAM_Free to
// free it. 0 sectors are a lock-up.
u8 *XRRAM_Alloc(u32 sectors, xrram_desc **descriptor, u32 references = 1);

// Any context.
u8 *XRRAM_Alloc_No_Wait(u32 sectors, xrram_desc **descriptor, u32 references = 1);
void XRRAM_Free(xrram_desc *descriptor);

// In sectors.
u32 XRRAM_Avail();
u32 XRRAM_Largest();

// Whether there is room for so many buffers of this size.
bool XRRAM_Fits(u32 buffers, u32 sectors);

bool overlapping_xfer_buffer(const xrram_desc *a, const xrram_desc *b);  // nothing calls it

void XRRAM_Info();  // nothing calls it

// Lists the blocks that `which` names with the HEAP_SHOW_ bits. False while there is no pool.
[[nodiscard]] bool show_xrram_pool(unsigned which);

}  // namespace tarvo
