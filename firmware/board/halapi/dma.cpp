// The DMA engine as the firmware uses it.
#include "firmware/board/halapi/dma.h"

#include <utility>

#include "firmware/drives/hooks.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// Runs the HAL's DMA calls, each with an interrupts_on guard in scope, and supplies the two
// completion callbacks that a dma_status record can carry. A caller arms a record through
// SetDMACallback_Physical or SetDMACallback_Logical; when the callback runs, it first disarms the
// record and then passes the request on. The physical path stores the routine and the request in
// the record, while the logical path works out its request from the record's own address.
void CallbackDMA_Logical(dma_status *record)
{
    // The record is embedded in the request, so stepping back by the member's offset gives the
    // request. This holds only for a record that is the wcxc_transfer_status of a logical_request.
    auto *lreq = reinterpret_cast<logical_request *>(reinterpret_cast<u8 *>(record) -
                                                     offsetof(logical_request, wcxc_transfer_status));
    record->callback = nullptr;
    if (record->status == 0) {
        cache_logical_complete_isr(lreq);
        return;
    }

    UART_Print(0, "NO_DMA_WAIT_CACHE completed w/ error=0x%X", record->status.get());
    // A failed transfer skips cache_logical_complete_isr and ends the request here.
    lreq->status = STATUS_FAILED;
    logical_request_complete(lreq);
}

void CallbackDMA_Physical(dma_status *record)
{
    // Everything is taken out of the record before the routine is called, so that the routine can
    // arm the same record again without its new values being wiped. After DMA_CALL_WITHOUT_REQUEST
    // the routine receives null.
    const physical_routine routine = std::exchange(record->callback_sub, nullptr);
    preq_struct *preq = std::exchange(record->dma_sequence_request, nullptr);
    record->callback = nullptr;
    record->flags &= ~(DMA_CALL_WITH_REQUEST | DMA_CALL_WITHOUT_REQUEST);
    routine(preq);
}

}  // namespace

void DMA_SimpleMove(u32 flags, u64 source, u64 destination, u32 bytes, dma_status *record)
{
    interrupts_on unlocked;
    HAL_API_DMA_SimpleMove(flags, source, destination, bytes, record);
}

void DMA_MulticastMove(u32 flags, u64 source, u64 first, u64 second, u32 bytes, dma_status *record)
{
    interrupts_on unlocked;
    HAL_API_DMA_MulticastMove(flags, source, first, second, bytes, record);
}

hal_status DMA_PatternFill(u32 flags, u64 high, u64 low, u64 destination, u32 bytes, dma_status *record)
{
    interrupts_on unlocked;
    return HAL_API_DMA_PatternFill(flags, high, low, destination, bytes, record);
}

hal_status DMA_PatternCheck(u32 flags, u64 high, u64 low, u64 address, u32 bytes, dma_status *record)
{
    interrupts_on unlocked;
    return HAL_API_DMA_PatternCheck(flags, high, low, address, bytes, record);
}

void DMA_SendCDB(const dma_cdb *cdb)
{
    interrupts_on unlocked;
    HAL_API_DMA_SendCDB(cdb);
}

bool XOR_ZeroCheck(u64 address, u32 bytes, u32 flags)
{
    dma_status record = {.sequence_count = 1};
    // A call that fails gives false just as a nonzero byte does, so false doesn't prove that the
    // range holds data.
    return DMA_PatternCheck(flags, 0, 0, address, bytes, &record) == HAL_OK && record.status == 0;
}

hal_status XOR_ZeroFill(u64 address, u32 bytes, dma_status *record, u32 flags)
{
    return DMA_PatternFill(flags, 0, 0, address, bytes, record);
}

void SetDMACallback_Physical(physical_routine routine, preq_struct *preq, u16 flags)
{
    const bool with_request = flags & DMA_CALL_WITH_REQUEST;
    // With neither flag nothing is armed, and the record keeps the callback it had.
    if (!with_request && !(flags & DMA_CALL_WITHOUT_REQUEST))
        return;

    const bool of_sequence = with_request && (flags & DMA_RECORD_OF_SEQUENCE);
    // The record lives in the request or in its sequence, so `preq` must not be null even with
    // DMA_CALL_WITHOUT_REQUEST. That flag only keeps the request from the routine.
    dma_status &record = (of_sequence ? preq->sequence : preq)->wcxc_transfer_status;
    record.callback_sub = routine;
    record.dma_sequence_request = with_request ? preq : nullptr;
    record.callback = CallbackDMA_Physical;
    record.flags |= with_request ? flags & (DMA_CALL_WITH_REQUEST | DMA_RECORD_OF_SEQUENCE) : DMA_CALL_WITHOUT_REQUEST;
}

void SetDMACallback_Logical(logical_request *lreq)
{
    dma_status &record = lreq->wcxc_transfer_status;
    record.callback_sub = nullptr;
    record.callback = CallbackDMA_Logical;
    record.flags |= CACHE_DMA_NO_WAIT;
}

}  // namespace tarvo
