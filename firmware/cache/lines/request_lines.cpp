// A request in terms of lines.
#include "firmware/cache/lines/request_lines.h"

#include "firmware/records/requests/retry_counts.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

u32 fill_lreq_cache_info(logical_request *lreq)
{
    cache_part &part = lreq->cache;
    part.cache_line = lreq->block / LINE_BLOCKS;
    part.line_offset = lreq->block % LINE_BLOCKS;
    part.line_count = static_cast<u32>(div_round_up(u64{part.line_offset} + lreq->block_count, LINE_BLOCKS));
    part.looked_up = 0;
    return part.line_count;
}

u32 blocks_in_line(const logical_request *lreq, u32 index)
{
    const u32 first = index == 0 ? lreq->cache.line_offset : 0;
    const u32 end = std::min(LINE_BLOCKS, lreq->cache.line_offset + lreq->block_count - index * LINE_BLOCKS);
    return block_mask(first, end - first);
}

bool leaves_data_out(const logical_request *lreq)
{
    return std::any_of(lreq->sg, lreq->sg + lreq->sg_count,
                       [](const sg_element &element) { return element.address == BIT_BUCKET_ADDRESS; });
}

void check_lines_in_cache(logical_request *lreq, u32 count)
{
    assert_interrupts_off();
    DEBUG_ASSERT(count <= MAX_REQUEST_CACHE_LINES);
    if (lreq->cache.looked_up == 0)
        lreq->cache.looked_up_in_hold = global_lock_releases;
    for (u32 &index = lreq->cache.looked_up; index < count; index++) {
        const u32 line = lreq->cache.cache_lines[index] = find_line_in_set(lreq->cache.cache_line + index, lreq->unit);
        if (line != NO_LINE)
            usage_of(line) |= Locked;
    }
}

void unlock_cache_lines(logical_request *lreq)
{
    DEBUG_ASSERT(lreq->cache.looked_up == 0 || lreq->cache.looked_up_in_hold == global_lock_releases);
    for (u32 line : looked_up_lines(lreq))
        if (line != NO_LINE)
            usage_of(line) &= ~Locked;
    lreq->cache.looked_up = 0;
}

u32 count_real_lines(std::span<const u32> lines)
{
    return static_cast<u32>(std::ranges::count_if(lines, is_real_line));
}

u32 count_write_lines(std::span<const u32> lines)
{
    return static_cast<u32>(std::ranges::count_if(lines, is_write_line));
}

bool check_all_blocks_valid(logical_request *lreq, bool allow_filling)
{
    for (u32 index = 0; index < lreq->cache.line_count; index++) {
        const u32 line = lreq->cache.cache_lines[index];
        if (!is_real_line(line))
            return false;
        if ((blocks_in_line(lreq, index) & ~line_entry(line).V_bits) && !(allow_filling && usage_of(line).has(R_Lock)))
            return false;
    }
    return true;
}

void fill_sg_structure(logical_request *lreq, std::span<const u32> lines)
{
    u32 runs = 0;
    for_each_run(lreq, lines, [&](const u8 *, u32, u32) { runs++; });

    // A fill leaves `simple_array` alone, which may hold the list of the host's request that it is.
    if (lreq->request_type & RT_READ_FILL) {
        lreq->sg = lreq->cache.sg;
        lreq->request_type.set(RT_CACHE_FILL, count_write_lines(lines) != 0);
    } else {
        lreq->sg =
            runs <= INLINE_SG_ELEMENTS ? lreq->simple_array : mem_alloc_zeroed<sg_element>(MEM_LPRAM, MEM_WAIT, runs);
    }

    // A line has the same address for the processor and on the bus.
    lreq->sg_count = 0;
    for_each_run(lreq, lines, [&](const u8 *memory, u32, u32 bytes) {
        lreq->sg[lreq->sg_count++] = {address_of(memory), bytes, 0};
    });
}

void prepare_cache_request(logical_request *lreq, lreq_type type, u8 command, unsigned unit, u64 block, u32 count)
{
    lreq->request_type.reset(RT_READ_WRITE | type);
    lreq->command = command;
    lreq->unit = static_cast<u8>(unit);
    lreq->block = block;
    lreq->block_count = count;
    lreq->status.reset(STATUS_GOOD);
    lreq->retry_count = LOGICAL_RETRIES;
    lreq->fatal_phys_drive.reset(NO_FATAL_DRIVE);
    lreq->queue_attribute = QUEUE_ATTRIBUTE_SIMPLE;
    fill_lreq_cache_info(lreq);
}

}  // namespace tarvo
