// The DMA and XOR engine. There is no such hardware: the processor does the work before each call returns.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "firmware/records/requests/dma_status.h"

namespace tarvo {

// Transfer flags. The upper half is the channel, which this engine has no use for.
constexpr u32 DMA_XOR_FIRST = 0x0002;  // a multicast XORs into its first destination
constexpr u32 DMA_XOR = 0x0008;        // XOR into the destination; into the second one of a multicast
constexpr u32 HAL_DMAXOR_XFER_FROM_PCI_WC = 0x0020;
constexpr u32 HAL_DMAXOR_XFER_TO_PCI_WC = 0x0040;
constexpr u32 HAL_DMA_XFER_LOCAL_ADDR_PHYS = 0x0800;
constexpr u32 DMA_RUN_TO_COMPLETION = 0x4000;
constexpr u32 DMA_LEAVE_RECORD = 0x8000;  // a simple move isn't counted

// Call these without the global lock, or through the wrappers of halapi/dma.h. Each lowers the record's
// pending count by one; the one that brings it to 0 runs the record's callback, except for the fills.

// An XOR leaves out what is beyond the last multiple of 8 bytes. An address of 0 is a lock-up, so a move has no result.
void HAL_API_DMA_SimpleMove(u32 flags, u64 source, u64 destination, u32 bytes, dma_status *record);
void HAL_API_DMA_MulticastMove(u32 flags, u64 source, u64 first, u64 second, u32 bytes, dma_status *record);
void HAL_API_DMA_SendCDB(const dma_cdb *cdb);  // nothing that runs calls it

// The pattern is 16 bytes, the low word first, and only a fill with zeros may end inside it.
// A check that finds a difference sets DMA_PATTERN_MISMATCH and offset_to_first_mismatch in the record.
hal_status HAL_API_DMA_PatternFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record);
hal_status HAL_API_DMA_PatternCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);

// Like the pattern calls, with a pseudo-random sequence that starts from the two words, and with its inverse.
hal_status HAL_API_DMA_LFSRFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record);
hal_status HAL_API_DMA_LFSRFillInv(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record);
hal_status HAL_API_DMA_LFSRCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);
hal_status HAL_API_DMA_LFSRCheckInv(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);

// Lowers the count and runs the callback as a move does: for work that was counted in the record and done elsewhere.
void finish_dma_operation(dma_status *record);

hal_status HAL_API_DMA_Init();

// The XOR self-test. The second form is the console's, and tries twice.
hal_status HAL_XOR_Init();
hal_status HAL_XOR_ReInit();

}  // namespace tarvo
