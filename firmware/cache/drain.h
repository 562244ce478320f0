// Getting cached data out of the way. Task context; all of these take the global lock, and give it up while they wait.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Waits until nothing is dirty or in flight. False when lines are stuck. With `send_retries` it also waits for the
// parked requests. Whoever holds the lock finds the cache still idle.
[[nodiscard]] bool cease_cache_activity(bool send_retries);

// `cease_cache_activity` for a cache that is about to be configured anew. A failed volume then loses its data and is
// entered in `lost_cache_volume_map`, unless it could come back on drives that haven't heard of it.
[[nodiscard]] bool invalidate_cache_pre_config();

// Empties a cache that has just been drained, in the same hold of the global lock.
void invalidate_cache();

// These drop dirty lines too: the first those of a volume that is given up or gets another definition, the second those
// of every volume whose state leaves no use for them.
void invalidate_cache_for_volume(u8 unit);
void invalidate_cache_for_all_failed_volumes();

// The volume has been used without the cache, or goes on with drives that had left earlier: what the cache may hold for
// it doesn't belong to the data that they have.
void drop_outdated_lines(unsigned unit);

// Dirty data of the volume can't be written. Any context.
bool volume_has_stuck_lines(unsigned unit);

// Then the cache can't be emptied until that volume is back or deleted. Any context.
bool failed_volume_has_posted_data();

}  // namespace tarvo
