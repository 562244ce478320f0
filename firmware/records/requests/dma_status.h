// The record through which the DMA engine reports, and the description of a list-to-list move.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/sg_element.h"

namespace tarvo {

// Bits of dma_status::status.
constexpr u16 DMA_NON_FATAL_ERROR = 0x01;
constexpr u16 DMA_PATTERN_MISMATCH = 0x20;

// Bits of dma_status::flags.
constexpr u16 CACHE_DMA_WAIT = 0x01;     // the cache waits for the move
constexpr u16 CACHE_DMA_NO_WAIT = 0x02;  // the callback is armed, and the cache holds the request
constexpr u16 CACHE_DMA_HOST_ANSWERED = 0x04;
constexpr u16 CACHE_DMA_FINISHED = 0x10;  // the cache has no more use for the request
constexpr u16 DMA_CALL_WITH_REQUEST = 0x40;
constexpr u16 DMA_CALL_WITHOUT_REQUEST = 0x80;
constexpr u16 DMA_RECORD_OF_SEQUENCE = 0x200;  // armed on behalf of a member of this request's sequence

using physical_routine = void (*)(preq_struct *preq);

struct dma_status {
    shared<u16> status;
    shared<u16> flags;
    shared<u32> sequence_count;            // operations still pending: the caller raises it, the engine lowers it
    void (*callback)(dma_status *record);  // runs under the global lock when the count reaches 0
    preq_struct *dma_sequence_request;     // the argument of callback_sub
    preq_struct *pal_sequence_request;
    u32 offset_to_first_mismatch;
    physical_routine callback_sub;
    u32 sequence_num;  // channel bits in the upper half, added to the flags of every move counted here
    u64 host_tag;      // the host command whose buffer a dma_cdb names
};

// The channel bits that keep all moves of one record in order.
inline u32 dma_channel_of(const dma_status *record)
{
    return static_cast<u32>(address_of(record) << 8) & 0xFFFF0000;
}

constexpr u32 DMA_CDB_OP_MEM_MOVE = 1;

// Values of dma_cdb::xfer_flags.
constexpr u32 DMA_CDB_TO_HOST = 0x01;
constexpr u32 DMA_CDB_FROM_HOST = 0x02;

struct dma_cdb {
    u32 operation;
    u32 xfer_flags;
    u32 byte_count;
    const sg_element *source;
    const sg_element *destination;
    dma_status *status;
};

}  // namespace tarvo
