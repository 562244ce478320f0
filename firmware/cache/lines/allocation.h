// Finding lines for blocks that are not cached. Global lock held.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

constexpr u32 CLEAN_LINE_LIST_ENTRIES = 2730;

// A fill takes write lines too, when read lines are short.
enum class line_purpose { fill, posted_write, stream_detection };

// Gives each entry that the request has looked up a locked line that serves the purpose: a new one, without valid
// blocks, unless its tag has one already. No line of a write may be in a fill. False, and no entry has changed, when
// there aren't enough.
[[nodiscard]] bool cache_allocate_lines(logical_request *lreq, line_purpose purpose);

// The virtual line that has been idle longest, or NO_LINE. It counts as just used, and is not locked.
u32 alloc_virtual_line();

// A flush has left the write line idle. It is handed out first, while it is still in the processor's cache.
void offer_clean_line(u32 line);

}  // namespace tarvo
