// The changes of a write line between clean, dirty and stuck, each with the counts, the queue and the stored key that
// must go with it. Global lock held.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// A clean or stuck line becomes Dirty_. The caller gives it its `D_bits`, and queues it or flushes it.
void make_line_dirty(u32 line);

// A line that is in no queue has no dirty blocks left, or has failed to be flushed.
void make_line_clean(u32 line);
void make_line_stuck(u32 line);

// Empties a line that has no fill, flush or transfer in flight, dirty or not.
void invalidate_cache_line(u32 line);

}  // namespace tarvo
