// Which dirty line is flushed next. Global lock held.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// For each volume, the tag that the ascending sweep over its sorted lines has reached.
extern u64 dirtyQlastTag[MAX_UNITS];

struct flush_candidate {
    u32 line;  // NO_LINE when all are held back
    bool priority;
};

flush_candidate DirtyQNext();

// The volume's few dirty lines are left alone for now, because a stream is still adding to them.
bool stream_may_grow(const cache_volume_record &volume);

// The host wants lines flushed only when somebody needs that, and nobody does. Whoever comes to need it wakes the task.
bool flushes_wait_for_demand();

// The fewer lines are free, the more flushes a volume may have in flight.
inline const flush_limit &present_flush_limit(const cache_volume_record &volume)
{
    return volume.flush_limits[cache.available_write_lines >> cache.write_level_shift];
}

// `seq_w_trend` above this: the volume is mostly written in sequence.
constexpr u32 STRONG_TREND = 614;

}  // namespace tarvo
