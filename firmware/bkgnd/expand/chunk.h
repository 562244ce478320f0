// Moving the data of the running expansion, a chunk at a time. Background task, without the global lock.
#pragma once

namespace tarvo {

void init_expand();

// Passes over chunks that have never been used, and then moves one. False when the volume can't be completed.
[[nodiscard]] bool move_next_chunk();

// Host tools look for old labels at the end of a device, so the end of what the volume has gained is cleared.
void clear_end_of_grown_volume();

}  // namespace tarvo
