// The dirty lines that wait for the Flush task. All of it needs the global lock, unless it says otherwise.
//
// A volume's lines come in arrival order, and are sorted by their tags when the Flush task gets to them. A line that a
// request waits for is also in the priority ring.
#pragma once
#include "firmware/cache/lines/line_table.h"

namespace tarvo {

// Empties the queue. `nodes` has one for each real line.
void DirtyQInit(dirty_node *nodes);

// Among the sorted lines; or at the end of the arrival order, wherever it was before.
void DirtyQAdd(u32 line);
void DirtyQAddSimple(u32 line);

// Does nothing to a line that is not queued.
void DirtyQRemove(u32 line);

// Has the line flushed before the others.
void DirtyQPrioritize(u32 line);

// The oldest line of the ring that still waits for its flush, or NO_LINE.
u32 DirtyQNextPriorityLine();

// These two take the lock.
u32 DirtyQLength();
bool DirtyQPriorityLinesWaiting();

// Bit 0: it is among the sorted lines. Bit 1: it is in arrival order.
u32 DirtyQCheckLinePresent(u32 line);

inline u32 queued_lines(const cache_volume_record &volume)
{
    return volume.simple_dq_len + volume.sorted_dq_len;
}

inline bool unit_hogging_write_cache(const cache_volume_record &volume)
{
    return queued_lines(volume) > cache.vol_max_write_cache_lines;
}

// Some line is queued, being flushed or stuck. Takes the lock.
bool cache_holds_dirty_data();

}  // namespace tarvo
