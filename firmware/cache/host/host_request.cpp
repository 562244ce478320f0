// The cache's entry for the host's reads and writes.
//
// Only the task that takes in the host's requests comes here. It decides a request's fate in one hold of the global
// lock, from looking its lines up to parking it or marking them for a fill or a transfer, so no other context ever sees
// them merely Locked.
#include "firmware/cache/host/host_request.h"

#include "firmware/cache/flush/flush_complete.h"
#include "firmware/cache/host/bypass.h"
#include "firmware/cache/host/cached_read.h"
#include "firmware/cache/host/posted_write.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

// A line's key in the status area has no room for blocks from here on.
constexpr u64 CACHEABLE_BLOCKS = u64{1} << 61;

// A read also looks at the three lines behind its own.
constexpr u32 MOST_LINES = MAX_REQUEST_CACHE_LINES - 3;

bool is_cacheable(const logical_request *lreq)
{
    return cache.enabled && cache.tables_allocated && !cache.bkgnd_using_cache_ram &&
           !cache.cache_volume[lreq->unit].uncached && lreq->block + lreq->block_count < CACHEABLE_BLOCKS &&
           lreq->cache.line_count <= MOST_LINES;
}

void prepare(logical_request *lreq)
{
    fill_lreq_cache_info(lreq);
    lreq->cache.keeps_lines_clean = false;
    if (!(lreq->request_type & RT_CACHE_RETRY)) {
        lreq->cache.cache_waits = 0;
        lreq->cache.stuck_lines_retried = false;
    }
}

}  // namespace

cache_op_status cache_process_host_request(logical_request *lreq)
{
    assert_context(serves_host_requests());

    // Lines that the start has restored stay valid when they are clean, and the cache may come on with them later.
    if (!cache.tables_allocated || (!cache.enabled && !cache.cache_holds_data))
        return CACHE_OP_BYPASSED;

    prepare(lreq);
    lreq->linked_request = nullptr;

    interrupts_off lock;
    if (!is_cacheable(lreq))
        return bypass_or_park(lreq, CACHE_FAILED_LARGE_REQUEST);

    const cache_op_status result = lreq->command == BMIC_READ ? cache_read(lreq) : cache_write(lreq);
    unlock_cache_lines(lreq);
    return lreq->linked_request ? result | CACHE_OP_USE_LINKED_REQUEST : result;
}

cache_op_status invalidate_cache_for_big_request(logical_request *lreq)
{
    assert_task_context();
    if (!cache.tables_allocated)
        return CACHE_OP_BYPASSED;
    prepare(lreq);
    interrupts_off lock;
    return bypass_or_park(lreq, CACHE_FAILED_LARGE_REQUEST);
}

cache_op_status bypass_or_park(logical_request *lreq, cache_op_status failure)
{
    const bypass_outcome outcome = flush_dirty_blocks(lreq);
    if (outcome != bypass_outcome::must_wait)
        return outcome == bypass_outcome::may_go ? CACHE_OP_BYPASSED : failure;

    // Others may write the request's lines again during its first wait, but not during the next.
    lreq->cache.keeps_lines_clean = lreq->request_type.has(RT_CACHE_RETRY);
    queue_cache_retry(lreq, WAIT_FOR_FLUSH);
    return CACHE_OP_PARKED;
}

cache_op_status bypass_failed_memory(logical_request *lreq, cache_op_status volume_failed, cache_op_status lines_stuck)
{
    unlock_cache_lines(lreq);
    fail_all_dirty_volumes();
    return lreq->volume->volume_state == VOL_FAILED ? volume_failed : bypass_or_park(lreq, lines_stuck);
}

bool wait_for_read_data(logical_request *lreq)
{
    for (u32 line : own_lines(lreq)) {
        if (line != NO_LINE && usage_of(line).has(R_Lock)) {
            lreq->cache.blocking_line = line;
            return true;
        }
    }
    return false;
}

}  // namespace tarvo
