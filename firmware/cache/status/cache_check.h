// Checks the line table against the sets.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// Global lock held. Prints every inconsistency, and tells whether there was one. A key ends an interactive check.
bool cli_check_cache(bool interactive);

// Calls `visit` with each line of a chain until it says false. False when the chain doesn't end: it goes round in a
// circle, or leads out of the table.
template <typename Visit>
bool walk_set(u32 table, u32 set, Visit visit)
{
    u32 steps = 0;
    for (u32 line = cache.hash_table[table][set]; line != NO_LINE; line = line_entry(line).set_next) {
        if (line >= cache.total_cache_lines || steps++ == cache.total_cache_lines)
            return false;
        if (!visit(line))
            break;
    }
    return true;
}

// The console's poll runs the check this often, on the low-precision timer; 0 for never.
extern shared<u32> cli_cache_watch_interval;
void cli_cache_watch();

}  // namespace tarvo
