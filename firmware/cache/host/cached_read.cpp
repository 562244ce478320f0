// A read of the host: served from lines, parked, widened into a fill, or sent on as it is.
#include "firmware/cache/host/cached_read.h"

#include "firmware/cache/cache_memory.h"
#include "firmware/cache/host/read_ahead.h"
#include "firmware/cache/host/read_fill.h"
#include "firmware/cache/host/transfer.h"
#include "firmware/cache/host/waits.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/records/performance_statistics.h"

namespace tarvo {
namespace {

// A miss starts no fill while this many fills and read-aheads are in flight.
constexpr u32 MOST_FILLS = 5;

// If the fill brings all that the request wants, the stream is being served, and the next read-ahead need not wait.
cache_op_status wait_for_fill(logical_request *lreq, bool read_ahead)
{
    create_virt_entry_after_this_lreq(lreq);
    if (read_ahead && check_all_blocks_valid(lreq, true))
        cache_generate_read_ahead(lreq);
    queue_cache_retry(lreq, WAIT_FOR_FILL);
    return CACHE_OP_PARKED;
}

cache_op_status serve_hit(logical_request *lreq, bool read_ahead)
{
    pms_count(lreq->unit, &pms_volume_data::VOL_cache_hits);
    if (cache_memory_failed())
        return bypass_failed_memory(lreq, CACHE_FAILED_HIT_ON_FAILED_VOLUME, CACHE_FAILED_HIT_IN_BAD_MEMORY);

    for (u32 line : own_lines(lreq))
        make_most_recent(line);
    if (read_ahead)
        cache_generate_read_ahead(lreq);
    xfer_cache_data(lreq);
    return CACHE_OP_COMPLETED;
}

cache_op_status fill_or_bypass(logical_request *lreq)
{
    return start_read_fill(lreq) ? CACHE_OP_BYPASSED : bypass_or_park(lreq, CACHE_FAILED_READ_WITHOUT_FILL);
}

cache_op_status serve_miss(logical_request *lreq, bool read_ahead)
{
    pms_count(lreq->unit, &pms_volume_data::VOL_cache_misses);
    if (!read_ahead || cache.read_ahead_reqs_pending >= MOST_FILLS)
        return bypass_or_park(lreq, CACHE_FAILED_MISS);

    const u32 real_lines = count_real_lines(looked_up_lines(lreq));
    if (real_lines == 0) {
        if (ra_threshold_reached(lreq))
            return fill_or_bypass(lreq);
        note_miss(lreq);
        return CACHE_OP_BYPASSED;
    }

    // Read lines nearby are the trace of a stream. Write lines are not.
    if (count_write_lines(looked_up_lines(lreq)) == real_lines)
        return bypass_or_park(lreq, CACHE_FAILED_READ_OVER_WRITE_LINES);
    return fill_or_bypass(lreq);
}

}  // namespace

cache_op_status cache_read(logical_request *lreq)
{
    const bool read_ahead = read_ahead_wanted(lreq);
    check_lines_in_cache(lreq, lreq->cache.line_count + (read_ahead ? 1 : 0));

    if (wait_for_read_data(lreq))
        return wait_for_fill(lreq, read_ahead);
    return check_all_blocks_valid(lreq, false) ? serve_hit(lreq, read_ahead) : serve_miss(lreq, read_ahead);
}

}  // namespace tarvo
