// Checks the line table against the sets.
#include "firmware/cache/status/cache_check.h"

#include "firmware/runtime/console/dump.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

shared<u32> cli_cache_watch_interval;

namespace {

// Under the global lock.
u32 cli_last_cache_check_time;

void report_endless_set(u32 set)
{
    UART_Print(0, "***Set 0x%X contains more than 0x%X entries!\n", set, cache.total_cache_lines);
}

void report_duplicate(u32 line, u32 other)
{
    UART_Print(0, "***Line 0x%X has DUPLICATE TAG vs line 0x%X!\n", line, other);
    for (const u32 it : {line, other}) {
        UART_Print(0, " cache_table[0x%X] =\n", it);
        dump_hex(&line_entry(it), sizeof(cache_line_entry), DUMP_OFFSETS);
    }
}

// A duplicate that is not in this chain is found at its own turn, as a line that its set doesn't list.
bool line_is_sound(u32 line)
{
    const cache_line_entry &entry = line_entry(line);
    const u16 set = set_of(entry.tag, entry.unit);
    bool listed = false;
    u32 duplicate = NO_LINE;
    const bool ends = walk_set(hash_table_of(entry.tag), set, [&](u32 other) {
        listed |= other == line;
        if (other != line && line_entry(other).V_bits != 0 && line_holds(other, entry.tag, entry.unit))
            duplicate = other;
        return true;
    });

    // A pair within the chain is reported once.
    if (duplicate != NO_LINE && (!listed || line < duplicate))
        report_duplicate(line, duplicate);
    if (entry.set != set)
        UART_Print(0, "***SET=0x0%X in line=0x%X table entry does not match TAG!\n", set, line);
    if (!ends)
        report_endless_set(set);
    if (!listed)
        UART_Print(0, "***Line 0x%X not listed in SET 0x%X!\n", line, set);
    return duplicate == NO_LINE && entry.set == set && ends && listed;
}

bool chain_is_sound(u32 table, u32 set)
{
    bool sound = true;
    u32 previous = NO_LINE;
    const bool ends = walk_set(table, set, [](u32) { return true; });
    walk_set(table, set, [&](u32 line) {
        const cache_line_entry &entry = line_entry(line);
        if (entry.set != set)
            UART_Print(0, "***SET 0x%X contains line=0x%X which indicates SET=0x%X!\n", set, line, entry.set);
        if (entry.set_prev != previous)
            UART_Print(0, "***SET 0x%X, line=0x%X, has incorrect prev pointer = 0x%X\n", set, line, entry.set_prev);
        sound &= entry.set == set && entry.set_prev == previous;
        previous = line;

        // In a chain that ends nowhere the walk would go on reporting the same line, so it stops at the first.
        return sound || ends;
    });
    if (!ends)
        report_endless_set(set);
    return sound && ends;
}

}  // namespace

bool cli_check_cache(bool interactive)
{
    assert_interrupts_off();
    if (cache.total_cache_lines == 0)
        return false;
    UART_Print(0, "Checking cache integrity... ");

    const auto broken_off = [=] { return interactive && cli_check_break_requested(); };
    bool sound = true;
    for (u32 line = 0; line < cache.total_cache_lines; line++) {
        if (line_entry(line).V_bits == 0)
            continue;
        if (broken_off())
            break;
        sound &= line_is_sound(line);
    }

    for (u32 table = 0; table < CACHE_HASH_TABLES; table++) {
        for (u32 set = 0; set < CACHE_SETS; set++) {
            if (cache.hash_table[table][set] == NO_LINE)
                continue;
            if (broken_off())
                return !sound;
            sound &= chain_is_sound(table, set);
        }
    }
    if (sound)
        UART_Print(0, "OK\n");
    return !sound;
}

void cli_cache_watch()
{
    interrupts_off lock;
    if (OS_LP_Timer() - cli_last_cache_check_time <= cli_cache_watch_interval)
        return;
    cli_check_cache(false);
    cli_last_cache_check_time = OS_LP_Timer();
}

}  // namespace tarvo
