// The DMA engine as the firmware uses it. Every call here drops the global lock while the engine runs.
#pragma once
#include "firmware/board/hal_varkel/dma_engine.h"
#include "firmware/board/halapi/hal_status.h"

namespace tarvo {

void DMA_SimpleMove(u32 flags, u64 source, u64 destination, u32 bytes, dma_status *record);
void DMA_MulticastMove(u32 flags, u64 source, u64 first, u64 second, u32 bytes, dma_status *record);
hal_status DMA_PatternFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record);
hal_status DMA_PatternCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record);
void DMA_SendCDB(const dma_cdb *cdb);  // nothing calls it

// The length is a multiple of 16.
bool XOR_ZeroCheck(u64 address, u32 bytes, u32 flags = 0);
hal_status XOR_ZeroFill(u64 address, u32 bytes, dma_status *record, u32 flags = 0);

// Arm before a single operation with a count of 1. For several, arm after the last one, under the global lock, and
// only if the count isn't 0 yet. The routine runs once, with the global lock held.
// `flags` is DMA_CALL_WITH_REQUEST or DMA_CALL_WITHOUT_REQUEST; with DMA_RECORD_OF_SEQUENCE beside the first, the
// record armed is that of the request's `sequence`.
void SetDMACallback_Physical(physical_routine routine, preq_struct *preq, u16 flags = DMA_CALL_WITH_REQUEST);

// The host is answered when the request's pending count reaches 0.
void SetDMACallback_Logical(logical_request *lreq);  // nothing calls it

}  // namespace tarvo
