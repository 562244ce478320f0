// Reading whole lines from the drives.
//
// The drives write straight into the lines, which have R_Lock meanwhile: reads and posted writes wait for it to go. A
// write that goes past the cache doesn't wait, but leaves its mark in `ND_bits` or `I_bits`, and those blocks don't
// become valid.
#include "firmware/cache/host/read_fill.h"

#include "firmware/cache/cache_memory.h"
#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/hooks.h"
#include "firmware/cache/host/transfer.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/allocation.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr u32 LINES_AFTER_ONE = 3;

// Hits on lines with this `limit_count` start no read-ahead.
constexpr u8 DEPTH_AFTER_FAILURE = 2;

bool can_be_filled(u32 line)
{
    return line == NO_LINE || !usage_of(line).has(R_Lock | F_Lock | Dirty_ | Stuck_);
}

bool claim_lines(logical_request *lreq, u32 count)
{
    if ((lreq->cache.cache_line + count) * LINE_BLOCKS > lreq->volume->blocks_on_volume)
        return false;
    check_lines_in_cache(lreq, count);
    if (!std::ranges::all_of(looked_up_lines(lreq), can_be_filled) || !cache_allocate_lines(lreq, line_purpose::fill))
        return false;

    for (u32 line : looked_up_lines(lreq))
        usage_of(line) |= R_Lock;
    lreq->cache.fill_line_count = count;
    cache.read_ahead_reqs_pending++;
    cache.cache_holds_data = true;
    return true;
}

std::span<const u32> lines_of_fill(const logical_request *lreq)
{
    return {lreq->cache.cache_lines, lreq->cache.fill_line_count};
}

// Leaves out the first `skipped` lines.
void aim_at_lines(logical_request *lreq, u32 skipped)
{
    const std::span<const u32> lines = lines_of_fill(lreq).subspan(skipped);
    lreq->block = (lreq->cache.cache_line + skipped) * LINE_BLOCKS;
    lreq->block_count = static_cast<u32>(lines.size()) * LINE_BLOCKS;
    lreq->cache.line_offset = 0;
    fill_sg_structure(lreq, lines);
    pms_count(lreq->unit, &pms_volume_data::VOL_read_ahead_sector_count, lreq->block_count);
}

void borrow_from_host(logical_request *lreq)
{
    lreq->cache.saved = {lreq->block, lreq->block_count, lreq->sg_count, lreq->sg, lreq->request_type};
    lreq->request_type = (lreq->request_type.get() & ~RT_HOST_ADDRESSES) | RT_READ_FILL;
}

void return_to_host(logical_request *lreq)
{
    const host_range &saved = lreq->cache.saved;
    lreq->block = saved.block;
    lreq->block_count = saved.block_count;
    lreq->sg = saved.sg;
    lreq->sg_count = saved.sg_count;
    lreq->request_type &= ~(RT_READ_FILL | RT_CACHE_FILL);
    lreq->request_type |= saved.request_type & RT_HOST_ADDRESSES;
    fill_lreq_cache_info(lreq);
}

// The error may lie in a block that the host hasn't asked for. The request reads its own blocks next, and that attempt
// counts as its first.
void have_request_repeated(logical_request *lreq)
{
    lreq->status = STATUS_FAILED | STATUS_RETRY;
    lreq->fatal_phys_drive = NO_FATAL_DRIVE;
    lreq->retry_count++;
}

void release_line(u32 line, bool filled)
{
    cache_line_entry &entry = line_entry(line);
    if (filled) {
        entry.V_bits |= ~(entry.I_bits | entry.ND_bits);
    } else {
        entry.V_bits = 0;
        entry.limit_count = DEPTH_AFTER_FAILURE;
        cache.read_ahead_fatal_err_count++;
    }
    entry.ND_bits = entry.I_bits = 0;
    usage_of(line) &= ~R_Lock;

    signal_waiting_requests(line, WAIT_FOR_FILL);
    if (is_write_line(line))
        signal_write_lines_free();
}

}  // namespace

bool start_read_fill(logical_request *lreq)
{
    const u32 own = lreq->cache.line_count;
    if (!claim_lines(lreq, std::min(own + (own == 1 ? LINES_AFTER_ONE : own), MAX_REQUEST_CACHE_LINES)))
        return false;

    // The request has missed, so one of its own lines ends this.
    u32 whole_lines = 0;
    while (line_entry(lreq->cache.cache_lines[whole_lines]).V_bits == ALL_BLOCKS)
        whole_lines++;

    borrow_from_host(lreq);
    aim_at_lines(lreq, whole_lines);
    return true;
}

bool start_read_ahead(logical_request *read_ahead)
{
    const bool claimed = claim_lines(read_ahead, read_ahead->cache.line_count);
    unlock_cache_lines(read_ahead);
    if (claimed) {
        read_ahead->linked_request = read_ahead;
        aim_at_lines(read_ahead, 0);
    }
    return claimed;
}

void read_fill_complete(logical_request *lreq)
{
    if (cache_memory_failed())
        fail_all_dirty_volumes();
    const bool filled = !status_failed(lreq->status) && !cache_memory_failed();

    if (lreq->linked_request) {
        lreq->sg_count = 0;  // the list is part of the request, and must not be freed with it
    } else {
        return_to_host(lreq);
        if (filled)
            copy_lines_to_host(lreq);
        else
            have_request_repeated(lreq);
    }

    interrupts_off lock;
    for (u32 line : lines_of_fill(lreq))
        release_line(line, filled);
    cache.read_ahead_reqs_pending--;
}

}  // namespace tarvo
