// Moving the data of the running expansion, a chunk at a time. Background task, without the global lock.
#pragma once

namespace tarvo {

void init_expand();

// A move begins, and the buffer has nothing of its first chunk.
void forget_read_blocks();

// Passes over chunks that have never been used, and then moves one, or as much of it as has been done when somebody
// waits for the task. False when the volume can't be completed.
[[nodiscard]] bool move_next_chunk();

// Host tools look for old labels at the end of a device, so the end of what the volume has gained is cleared.
void clear_end_of_grown_volume();

}  // namespace tarvo
