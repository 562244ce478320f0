// Copies between the host's buffer and the lines of its request.
//
// The processor copies, so a transfer ends before the Parse task looks at the next request and no request ever waits
// for one. DMA_Rd and DMA_Wr are for the other tasks, which must neither flush nor drop the line meanwhile.
#include "firmware/cache/host/transfer.h"

#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/cache/flush/flush_task.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/cache/lines/status_area.h"
#include "firmware/drives/hooks.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

bool is_read(const logical_request *lreq)
{
    return lreq->command == BMIC_READ;
}

u16 &transfers_of(u32 line, bool to_host)
{
    return to_host ? line_entry(line).dma_rd_count : line_entry(line).dma_wr_count;
}

bool goes_over_posted_data(const logical_request *lreq)
{
    for (u32 index = 0; index < lreq->cache.line_count; index++)
        if (read_status_entry(lreq->cache.cache_lines[index]).dirty_bits & blocks_in_line(lreq, index))
            return true;
    return false;
}

// A drive may be reading the lines for a flush. Whatever it gets of these blocks, `ND_bits` has them written again.
void copy_host_to_lines(logical_request *lreq, bool beside_flush, bool over_posted_data)
{
    tolerated_race race(beside_flush);
    for_each_run(lreq, own_lines(lreq), [&](u8 *memory, u32 position, u32 bytes) {
        if (over_posted_data)
            copy_over_posted_data(lreq, memory, bytes, position);
        else
            MEM_SGHostCopy(lreq, memory, bytes, position, SGCOPY_FROM_HOST);
    });
}

}  // namespace

void copy_over_posted_data(logical_request *lreq, u8 *memory, u32 bytes, u32 position)
{
    const std::span<u8> buffer = overwriting_buffer();
    if (buffer.empty()) {
        MEM_SGHostCopy(lreq, memory, bytes, position, SGCOPY_FROM_HOST);
        return;
    }
    for (u32 done = 0, length; done < bytes; done += length) {
        length = std::min(bytes - done, static_cast<u32>(buffer.size()));
        MEM_SGHostCopy(lreq, buffer.data(), length, position + done, SGCOPY_FROM_HOST);
        overwrite(memory + done, length);
    }
}

void copy_lines_to_host(logical_request *lreq)
{
    for_each_run(lreq, own_lines(lreq), [&](const u8 *memory, u32 position, u32 bytes) {
        HAL_API_RAM_CheckRead(address_of(memory), bytes);
        MEM_SGHostCopy(lreq, memory, bytes, position, SGCOPY_TO_HOST);
    });
}

void xfer_cache_data(logical_request *lreq)
{
    assert_interrupts_off();
    const bool to_host = is_read(lreq);
    const bool over_posted_data = !to_host && goes_over_posted_data(lreq);
    bool beside_flush = false;
    for (u32 line : own_lines(lreq)) {
        transfers_of(line, to_host)++;
        usage_of(line) |= to_host ? DMA_Rd : DMA_Wr;
        beside_flush |= usage_of(line).has(F_Lock);
    }
    cache.dma_requests_pending++;
    unlock_cache_lines(lreq);
    lreq->wcxc_transfer_status.flags.reset(CACHE_DMA_NO_WAIT);

    interrupts_on unlocked;
    if (to_host)
        copy_lines_to_host(lreq);
    else
        copy_host_to_lines(lreq, beside_flush, over_posted_data);
    cache_logical_complete_isr(lreq);
}

// The host is answered after this, so here the blocks of a write become safe from a loss of power.
void cache_dma_complete(logical_request *lreq)
{
    interrupts_off lock;
    const bool to_host = is_read(lreq);
    for (u32 line : own_lines(lreq)) {
        if (--transfers_of(line, to_host) == 0)
            usage_of(line) &= ~(to_host ? DMA_Rd : DMA_Wr);
        if (!to_host)
            store_dirty_map(line);
    }
    cache.dma_requests_pending--;

    if (!to_host)
        wake_flush_task_for(cache.cache_volume[lreq->unit]);
}

}  // namespace tarvo
