// What keeps the cache and the drives in step when a request goes past the cache.
//
// No line may have a block valid that is older than a write which the host has been answered for. So a write drops its
// blocks from the lines when it sets out and again when it ends, and marks them in the fills and flushes that are in
// flight. In between `active_write_thru_count` keeps new fills and flush reads from starting. The write is counted in
// the hold of the global lock in which it drops its blocks, or the Flush task could read them again.
#include "firmware/cache/host/bypass.h"

#include <bit>

#include "firmware/cache/hooks.h"
#include "firmware/cache/host/transfer.h"
#include "firmware/cache/lines/line_states.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

bool is_write(const logical_request *lreq)
{
    return lreq->command == BMIC_WRITE || lreq->command == BMIC_WRITE_TO_MEDIA;
}

u32 real_line_of(const logical_request *lreq, u32 index)
{
    const u32 line = find_line_in_set(lreq->cache.cache_line + index, lreq->unit);
    return is_real_line(line) ? line : NO_LINE;
}

bool is_in_the_way(u32 line, u32 blocks)
{
    return line != NO_LINE && ((line_entry(line).D_bits & blocks) || line_entry(line).flags.has(FRd_Pend));
}

// One of the request's lines that the drives have yet to get, or NO_LINE. The stuck ones come last: what lets them be
// written may be in the others.
u32 line_in_the_way(const logical_request *lreq)
{
    u32 stuck = NO_LINE;
    for (u32 index = 0; index < lreq->cache.line_count; index++) {
        const u32 line = real_line_of(lreq, index);
        if (!is_in_the_way(line, blocks_in_line(lreq, index)))
            continue;
        if (!usage_of(line).has(Stuck_))
            return line;
        stuck = line;
    }
    return stuck;
}

// A disk with large physical sectors can't write a part of one that is unreadable. This write may be what mends it,
// so the stuck lines are tried again with their share of it. The host is answered when the write itself has gone out.
void add_to_stuck_lines(logical_request *lreq)
{
    for (u32 index = 0; index < lreq->cache.line_count; index++) {
        const u32 line = real_line_of(lreq, index);
        if (line == NO_LINE || !usage_of(line).has(Stuck_))
            continue;
        const u32 blocks = blocks_in_line(lreq, index);
        const u32 first = std::countl_zero(blocks);
        copy_over_posted_data(lreq, cache_line_to_address(line) + first * BLOCK_BYTES,
                              std::popcount(blocks) * BLOCK_BYTES,
                              (index * LINE_BLOCKS + first - lreq->cache.line_offset) * BLOCK_BYTES);
        line_entry(line).V_bits |= blocks;
        line_entry(line).D_bits |= blocks;
    }
}

void drop_blocks(u32 line, u32 blocks)
{
    cache_line_entry &entry = line_entry(line);
    entry.V_bits &= ~blocks;
    if (usage_of(line).has(R_Lock))
        entry.ND_bits |= blocks;
    else if (entry.V_bits == 0)
        invalidate_cache_line(line);
}

// The drives no longer hold what the line's clean blocks were read from.
void keep_only_dirty_blocks(u32 line)
{
    cache_line_entry &entry = line_entry(line);
    entry.V_bits = entry.D_bits;
    if (usage_of(line).has(R_Lock | F_Lock))
        entry.I_bits = ALL_BLOCKS;
}

}  // namespace

bypass_outcome flush_dirty_blocks(logical_request *lreq)
{
    assert_interrupts_off();
    for (u32 line; (line = line_in_the_way(lreq)) != NO_LINE;) {
        if (!usage_of(line).has(Stuck_)) {
            lreq->cache.blocking_line = line;
            return bypass_outcome::must_wait;
        }
        if (std::exchange(lreq->cache.stuck_lines_retried, true))
            return bypass_outcome::stuck;
        if (is_write(lreq) && !leaves_data_out(lreq))
            add_to_stuck_lines(lreq);
        reset_flush_errors();
    }
    if (!is_write(lreq))
        return bypass_outcome::may_go;

    one_hold lock;
    for (u32 index = 0; index < lreq->cache.line_count; index++)
        if (const u32 line = real_line_of(lreq, index); line != NO_LINE)
            drop_blocks(line, blocks_in_line(lreq, index));
    count_in_flight(lreq);
    return bypass_outcome::may_go;
}

void cache_write_through_complete(logical_request *lreq)
{
    if (!cache.cache_holds_data)
        return;
    interrupts_off lock;
    const u32 count = fill_lreq_cache_info(lreq);
    for (u32 index = 0; index < count; index++)
        if (const u32 line = real_line_of(lreq, index); line != NO_LINE)
            keep_only_dirty_blocks(line);
}

void drop_clean_blocks_of_volume(u8 unit)
{
    interrupts_off lock;
    if (!cache.tables_allocated)
        return;
    for (u32 line = 0; line < cache.num_real_cache_lines; line++)
        if (line_entry(line).unit == unit)
            keep_only_dirty_blocks(line);
}

}  // namespace tarvo
