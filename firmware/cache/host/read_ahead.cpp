// Noticing sequential reads, and staying ahead of them.
//
// A miss leaves virtual lines for its blocks and for the line behind them. The next read of a stream meets those and
// raises their `limit_count`, and when that is high enough a miss becomes a fill. From then on hits keep the stream
// going: each reads the next few lines if they are missing, and else the first missing chunk further out.
#include "firmware/cache/host/read_ahead.h"

#include <bit>

#include "firmware/cache/host/read_fill.h"
#include "firmware/cache/lines/allocation.h"
#include "firmware/cache/lines/request_lines.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {
namespace {

// Longer reads keep the drives busy by themselves.
constexpr u32 LONGEST_READ_BLOCKS = 512;

constexpr u8 STREAM_DEPTH = 5;
constexpr u32 NEAR_LINES = 3;
constexpr u32 NEAR_FACTOR = 4;  // times the request's lines
constexpr u32 CHUNK_LINES = 16;

// A host that has this many long reads outstanding is reading ahead itself.
constexpr u32 DEEP_HOST_QUEUE = 7;
constexpr u32 LONG_READ_BLOCKS = 128;

constexpr u32 FEW_HOST_COMMANDS = 4;

struct line_range {
    u64 first;
    u32 count;
};

// Solid-state drives have no seeks to save, so reading ahead pays only while they would otherwise be idle.
bool has_idle_drives(const logical_data *ld)
{
    u32 idle = 0;
    for (unsigned slot = 0; slot < ld->physical_drive_count; slot++)
        idle += pdd[serving_drive(ld, ld->drive_map[slot])].pdd_outstanding == 0;
    return idle > u32{ld->num_parity_groups} * ld->parity_drive_count;
}

void bump_limit_counts(std::span<const u32> lines)
{
    u8 deepest = 0;
    if (lines.size() > 1)
        for (u32 line : lines)
            deepest = std::max(deepest, line_entry(line).limit_count);
    for (u32 line : lines)
        line_entry(line).limit_count = std::min<u8>(deepest, UINT8_MAX - 1) + 1;
}

// Lines that have started two read-aheads start no more.
bool ra_limit_reached(std::span<const u32> lines)
{
    for (u32 line : lines) {
        if (line_entry(line).limit_count > 1)
            return true;
        line_entry(line).ra_hits++;
    }
    return false;
}

bool is_cached(u64 tag, unsigned unit)
{
    return is_real_line(find_line_in_set(tag, unit));
}

// The lines behind the request. They end at a strip's end if they can, and before lines that an earlier read-ahead has
// brought.
line_range near_range(const logical_request *lreq, u64 first)
{
    u32 count = std::min(NEAR_FACTOR * lreq->cache.line_count, MAX_REQUEST_CACHE_LINES);
    if (const u32 strip = lreq->volume->distribution_factor; strip > 2 * LINE_BLOCKS) {
        const u32 beyond_strip = static_cast<u32>(first + count) & ((strip - 1) / LINE_BLOCKS);
        if (beyond_strip < count)
            count -= beyond_strip;
    }

    u32 missing = 1;
    while (missing < count && !is_cached(first + missing, lreq->unit))
        missing++;
    return {first, missing};
}

// The longer the stream's reads, the further out it looks, but never so far that it would crowd the others out.
line_range deep_range(const logical_request *lreq, u64 first_unseen)
{
    if (average_host_queue_depth() >= DEEP_HOST_QUEUE && lreq->block_count >= LONG_READ_BLOCKS &&
        !(global_ris->ctlr.cache_cfg_flags & CACHE_CFG_DEEP_READ_AHEAD_UNDER_LOAD))
        return {};

    const u32 chunks =
        std::min({2 * static_cast<u32>(std::bit_width(lreq->block_count)),
                  cache.available_read_lines / (2 * CHUNK_LINES), cache.num_read_cache_lines / (4 * CHUNK_LINES)});
    u64 first = round_up(first_unseen, u64{CHUNK_LINES});
    for (u32 chunk = 0; chunk < chunks; chunk++, first += CHUNK_LINES)
        if (!is_cached(first, lreq->unit))
            return {first, CHUNK_LINES};
    return {};
}

line_range choose_range(const logical_request *lreq)
{
    const u64 next = lreq->cache.cache_line + lreq->cache.line_count;
    for (u64 tag = next; tag < next + NEAR_LINES; tag++)
        if (!is_cached(tag, lreq->unit))
            return near_range(lreq, tag);
    return deep_range(lreq, next + NEAR_LINES);
}

}  // namespace

// A request that is executed again may have failed in a block that only its fill read. It reads just its own now.
bool read_ahead_wanted(const logical_request *lreq)
{
    if (!cache.read_cache_present || lreq->block_count > LONGEST_READ_BLOCKS ||
        IoPathVars.active_write_thru_count != 0 || cache.waiting_for_bufs_to_flush != 0 ||
        (lreq->request_type & RT_REPEATED))
        return false;
    return !cache.cache_volume[lreq->unit].ssd_volume || IoPathVars.cmds <= FEW_HOST_COMMANDS ||
           has_idle_drives(lreq->volume);
}

bool ra_threshold_reached(logical_request *lreq)
{
    return std::ranges::any_of(looked_up_lines(lreq), [](u32 line) {
        return line != NO_LINE && !is_real_line(line) && line_entry(line).limit_count >= STREAM_DEPTH;
    });
}

void note_miss(logical_request *lreq)
{
    const std::span<u32> lines = looked_up_lines(lreq);
    const bool met_trace = std::ranges::any_of(lines, [](u32 line) { return line != NO_LINE; });
    if (cache_allocate_lines(lreq, line_purpose::stream_detection) && met_trace)
        bump_limit_counts(lines);
}

void create_virt_entry_after_this_lreq(const logical_request *lreq)
{
    const u64 tag = (lreq->block + lreq->block_count) / LINE_BLOCKS;
    if (find_line_in_set(tag, lreq->unit) != NO_LINE)
        return;
    if (const u32 line = alloc_virtual_line(); line != NO_LINE) {
        move_line_to_new_set(line, tag, lreq->unit);
        line_entry(line).limit_count = STREAM_DEPTH;
    }
}

void cache_generate_read_ahead(logical_request *lreq)
{
    if (cache.available_write_lines + cache.available_read_lines < MAX_REQUEST_CACHE_LINES ||
        IoPathVars.free_logicals < 2 || ra_limit_reached(own_lines(lreq)))
        return;

    const line_range range = choose_range(lreq);
    logical_request *read_ahead = range.count != 0 ? alloc_logical_request_no_wait() : nullptr;
    if (!read_ahead)
        return;

    prepare_cache_request(read_ahead, RT_READ_FILL, BMIC_READ, lreq->unit, range.first * LINE_BLOCKS,
                          range.count * LINE_BLOCKS);
    read_ahead->volume = lreq->volume;
    if (!start_read_ahead(read_ahead))
        return free_logical_request(read_ahead);

    create_virt_entry_after_this_lreq(read_ahead);
    bump_limit_counts(own_lines(lreq));
    cache.deep_read_ahead_total += range.count == CHUNK_LINES;
    lreq->linked_request = read_ahead;
}

}  // namespace tarvo
