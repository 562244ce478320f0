// A request in terms of lines: which it spans, which of their blocks it means, and where their memory lies.
#pragma once
#include <algorithm>
#include <span>

#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// Notes in the request which lines it spans, and returns their number. None of them is looked up yet.
u32 fill_lreq_cache_info(logical_request *lreq);

// The request's blocks in the line with this number among its own.
u32 blocks_in_line(const logical_request *lreq, u32 index);

// The host leaves a part of its data out. There a line would pass off what it held before as the host's.
bool leaves_data_out(const logical_request *lreq);

// ---- Looking up. Only the Parse task does it, under the global lock, and it unlocks before it gives that up.

// Looks up and locks lines from the request's first on, until `cache_lines` has `count` entries.
void check_lines_in_cache(logical_request *lreq, u32 count);
void unlock_cache_lines(logical_request *lreq);

// Entries of `cache_lines`, which are NO_LINE where nothing is cached: of the request's own range, and all of them.
inline std::span<u32> own_lines(logical_request *lreq)
{
    return {lreq->cache.cache_lines, lreq->cache.line_count};
}

inline std::span<u32> looked_up_lines(logical_request *lreq)
{
    return {lreq->cache.cache_lines, lreq->cache.looked_up};
}

u32 count_real_lines(std::span<const u32> lines);
u32 count_write_lines(std::span<const u32> lines);

// All of the request's blocks are valid, or with `allow_filling` on their way.
bool check_all_blocks_valid(logical_request *lreq, bool allow_filling);

// ---- Memory. The lines are in use, so no lock is needed.

// Calls visit(memory, position in the request's data, bytes) for each contiguous piece of the request's blocks.
template <typename Visit>
void for_each_run(const logical_request *lreq, std::span<const u32> lines, Visit visit)
{
    const u32 bytes = lreq->block_count * BLOCK_BYTES;
    u32 skipped = lreq->cache.line_offset * BLOCK_BYTES;
    for (u32 index = 0, position = 0; position < bytes; skipped = 0) {
        // The last write line and the first read line are neighbours only by their numbers.
        const u32 first = lines[index];
        u32 count = 1;
        while (++index < lines.size() && lines[index] == first + count && lines[index] != cache.first_read_line)
            count++;

        const u32 length = std::min(count * LINE_BYTES - skipped, bytes - position);
        visit(cache_line_to_address(first) + skipped, position, length);
        position += length;
    }
}

// Makes the lines the data of a fill or a flush. For a flush it may wait for memory.
void fill_sg_structure(logical_request *lreq, std::span<const u32> lines);

// Makes a request from the pool one of the cache's own.
void prepare_cache_request(logical_request *lreq, lreq_type type, u8 command, unsigned unit, u64 block, u32 count);

}  // namespace tarvo
