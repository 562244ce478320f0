// Capacity expansion: moves a volume's data into a new layout while the host goes on using it.
#pragma once
#include "firmware/bkgnd/expand/layout_change.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/records/volumes/expand_progress.h"

namespace tarvo {

// Parse task, after the cache's restart and before the background task starts.
void restart_expand();

// Background task: one step. False when there is nothing that it can do now.
[[nodiscard]] bool expand();

// A move has begun and has its drives, so rebuilds and erases wait for its end.
bool expansion_is_under_way();

// With the global lock held, for a unit that has both its layouts. The caller saves the record.
void expand_queue(unsigned unit, move_direction direction, u32 value);

// Task context, with background work paused. Takes the unit out of the queue, if it is there, and saves the record.
// Its data is then in neither layout, so it is FAILED.
void expand_abort(unsigned unit, expand_end reason);

}  // namespace tarvo
