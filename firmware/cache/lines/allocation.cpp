// Finding lines for blocks that are not cached.
//
// Read lines and virtual lines are taken from the end of their lists that was used least recently. Write lines come
// from a stack of those just cleaned, and from a scan that goes round their usage bytes.
#include "firmware/cache/lines/allocation.h"

#include <cstring>

#include "firmware/cache/lines/request_lines.h"
#include "firmware/cache/status/cache_status.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

constexpr u32 MOST_BAD_LINES = 9;

// A stream gets its lines from the scan, so that they lie side by side and make short lists for the drives.
constexpr u32 TREND_OF_A_STREAM = 819;

u32 first_idle_between(u32 from, u32 end)
{
    const void *found = memchr(&cache.cache_usage[from], 0, end - from);
    return found ? static_cast<u32>(static_cast<const line_usage *>(found) - cache.cache_usage) : NO_LINE;
}

u32 alloc_write_line()
{
    while (cache.clean_line_list_index > 0)
        if (const u32 line = cache.clean_line_list[--cache.clean_line_list_index]; !usage_of(line))
            return line;

    u32 line = first_idle_between(cache.write_scan_cursor, cache.num_write_cache_lines);
    if (line == NO_LINE)
        line = first_idle_between(cache.first_write_line, cache.write_scan_cursor);
    if (line != NO_LINE)
        cache.write_scan_cursor = line + 1;
    return line;
}

// Busy lines on the way count as used too, so that the next search doesn't meet them again.
u32 alloc_least_recent(const u32 &least_recent, u32 lines)
{
    for (u32 looked_at = 0; looked_at < lines; looked_at++) {
        const u32 line = least_recent;
        make_most_recent(line);
        if (!usage_of(line))
            return line;
    }
    return NO_LINE;
}

u32 alloc_line(line_purpose purpose)
{
    if (purpose == line_purpose::stream_detection)
        return alloc_virtual_line();
    const u32 line =
        purpose == line_purpose::fill ? alloc_least_recent(cache.read_lru, cache.num_read_cache_lines) : NO_LINE;
    return line != NO_LINE ? line : alloc_write_line();
}

bool serves(u32 line, line_purpose purpose)
{
    switch (purpose) {
    case line_purpose::fill:
        return is_real_line(line);
    case line_purpose::posted_write:
        return is_write_line(line);
    default:
        return line != NO_LINE;
    }
}

// All or none.
bool alloc_lines(std::span<u32> lines, line_purpose purpose)
{
    if (purpose == line_purpose::posted_write && lines.size() > cache.available_write_lines)
        return false;

    for (size_t taken = 0; taken < lines.size(); taken++) {
        lines[taken] = alloc_line(purpose);
        if (lines[taken] == NO_LINE) {
            for (u32 line : lines.first(taken))
                usage_of(line) = {};
            return false;
        }
        usage_of(lines[taken]) = Locked;
    }
    return true;
}

void drop_line(u32 line)
{
    forget_line(line);
    make_least_recent(line);
    usage_of(line) &= ~Locked;
}

void link_run(logical_request *lreq)
{
    u32 &previous = cache.cache_volume[lreq->unit].last_write_line;
    for (u32 line : own_lines(lreq)) {
        if (line_holds(previous, line_entry(line).tag - 1, lreq->unit)) {
            line_entry(previous).run_next = line;
            line_entry(line).run_prev = previous;
        }
        previous = line;
    }
}

// A line keeps ECCErr, and so is never handed out, until the tables are built again.
void remove_lines_from_use()
{
    cache.ecc_lines_pending = false;
    for (u32 line = 0; line < cache.num_real_cache_lines; line++) {
        if (!usage_of(line).has(ECCErr) || line_entry(line).tag == NO_TAG)
            continue;
        if (usage_of(line) != ECCErr) {
            cache.ecc_lines_pending = true;
            continue;
        }
        forget_line(line);
        if (++cache.ecc_removed_lines > MOST_BAD_LINES) {
            cache.ecc_lines_exceeded = true;
            request_cache_status_update();
        }
    }
}

}  // namespace

bool cache_allocate_lines(logical_request *lreq, line_purpose purpose)
{
    assert_interrupts_off();
    if (cache.ecc_lines_pending)
        remove_lines_from_use();

    const std::span<u32> entries = looked_up_lines(lreq);
    const size_t needed = std::ranges::count_if(entries, [=](u32 line) { return !serves(line, purpose); });
    u32 new_lines[MAX_REQUEST_CACHE_LINES];
    if (!alloc_lines({new_lines, needed}, purpose))
        return false;

    const u32 *next = new_lines;
    for (u64 tag = lreq->cache.cache_line; u32 & line : entries) {
        if (serves(line, purpose)) {
            make_most_recent(line);
        } else {
            if (line != NO_LINE)
                drop_line(line);
            line = *next++;
            move_line_to_new_set(line, tag, lreq->unit);
        }
        tag++;
    }
    if (purpose == line_purpose::posted_write)
        link_run(lreq);
    return true;
}

u32 alloc_virtual_line()
{
    return alloc_least_recent(cache.virtual_lru, cache.num_virtual_lines);
}

// The clean lines that are listed are the first to be used again. With plenty of lines none is listed: the scan in
// `cache_allocate_lines` finds one at once, and what has just been written may as well stay cached.
void offer_clean_line(u32 line)
{
    if (cache.available_write_lines <= CLEAN_LINE_LIST_ENTRIES &&
        volume_of_line(line).seq_w_trend < TREND_OF_A_STREAM && cache.clean_line_list_index < CLEAN_LINE_LIST_ENTRIES)
        cache.clean_line_list[cache.clean_line_list_index++] = line;
}

}  // namespace tarvo
