// The cache's lines: their memory, their sets and the order in which they are used again.
#include "firmware/cache/lines/line_table.h"

#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr u8 ERRORS_OF_A_BAD_LINE = 200;

u32 &head_of_set(u64 tag, unsigned unit)
{
    return cache.hash_table[hash_table_of(tag)][set_of(tag, unit)];
}

void leave_set(cache_line_entry &entry)
{
    if (entry.set == NO_SET)
        return;
    (entry.set_prev == NO_LINE ? head_of_set(entry.tag, entry.unit) : line_entry(entry.set_prev).set_next) =
        entry.set_next;
    if (entry.set_next != NO_LINE)
        line_entry(entry.set_next).set_prev = entry.set_prev;
    entry.set = NO_SET;
    entry.set_prev = entry.set_next = NO_LINE;
}

void join_set(u32 line)
{
    cache_line_entry &entry = line_entry(line);
    entry.set = set_of(entry.tag, entry.unit);
    entry.set_next = std::exchange(head_of_set(entry.tag, entry.unit), line);
    if (entry.set_next != NO_LINE)
        line_entry(entry.set_next).set_prev = line;
}

using lru_link = u32 cache_line_entry::*;

// Moves a line to the `end` of its list. `outward` is the link that leads to that end, and `inward` the other.
void move_to_end(u32 line, u32 &end, u32 &other_end, lru_link outward, lru_link inward)
{
    if (line == end)
        return;
    cache_line_entry &entry = line_entry(line);
    line_entry(entry.*outward).*inward = entry.*inward;
    (line == other_end ? other_end : line_entry(entry.*inward).*outward) = entry.*outward;

    line_entry(end).*outward = line;
    entry.*inward = std::exchange(end, line);
    entry.*outward = NO_LINE;
}

u32 &most_recent_beside(u32 line)
{
    return is_real_line(line) ? cache.read_mru : cache.virtual_mru;
}

u32 &least_recent_beside(u32 line)
{
    return is_real_line(line) ? cache.read_lru : cache.virtual_lru;
}

}  // namespace

u8 *cache_line_to_address(u32 line)
{
    return is_write_line(line) ? bytes_at(wcxc_ram_start + u64{line} * LINE_BYTES)
                               : bytes_at(rc_ram_start + u64{line - cache.first_read_line} * LINE_BYTES);
}

u32 find_line_in_set(u64 tag, unsigned unit)
{
    u32 line = head_of_set(tag, unit);
    while (line != NO_LINE && !line_holds(line, tag, unit))
        line = line_entry(line).set_next;
    return line;
}

void move_line_to_new_set(u32 line, u64 tag, unsigned unit)
{
    assert_interrupts_off();
    cache_line_entry &entry = line_entry(line);
    DEBUG_ASSERT(entry.D_bits == 0 && !usage_of(line).has(R_Lock | F_Lock));

    leave_set(entry);
    entry.tag = tag;
    entry.unit = static_cast<u8>(unit);
    entry.flags = {};
    entry.limit_count = entry.ra_hits = 0;
    entry.V_bits = entry.ND_bits = entry.I_bits = 0;
    entry.run_prev = entry.run_next = NO_LINE;
    if (tag != NO_TAG)
        join_set(line);
}

void make_most_recent(u32 line)
{
    if (!is_write_line(line))
        move_to_end(line, most_recent_beside(line), least_recent_beside(line), &cache_line_entry::lru_next,
                    &cache_line_entry::lru_prev);
}

void make_least_recent(u32 line)
{
    if (!is_write_line(line))
        move_to_end(line, least_recent_beside(line), most_recent_beside(line), &cache_line_entry::lru_prev,
                    &cache_line_entry::lru_next);
}

void track_ecc_errors(u32 line)
{
    interrupts_off lock;
    if (!cache.tables_allocated || !is_real_line(line))
        return;

    u8 &count = line_entry(line).ecc_count;
    if (count != UINT8_MAX)
        count++;
    if (count >= ERRORS_OF_A_BAD_LINE && !usage_of(line).has(ECCErr)) {
        usage_of(line) |= ECCErr;
        cache.ecc_lines_pending = true;
    }
}

}  // namespace tarvo
