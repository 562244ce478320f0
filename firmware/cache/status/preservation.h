// Backup power follows the dirty data: it is on exactly while the cache may hold the only copy of something.
#pragma once

namespace tarvo {

// Before dirty data enters the cache, in the same hold of the global lock. Any context; it keeps the lock.
void turn_batteries_on();

// Any context. When data that was restored is thereby done with, a task that may wait gives the global lock up for
// clear_restore_brownout, and any other leaves that to the background task.
void turn_batteries_off();
void turn_batteries_off_if_cache_empty();

// Has the module forget the data that it has restored, and erase its flash. It gives the global lock up.
void clear_restore_brownout();

// Counts the sources anew. Task context; it gives the global lock up.
void update_battery_status();

bool batteries_on();

// There is no source that write-back would have to wait for.
bool batteries_charged();

}  // namespace tarvo
