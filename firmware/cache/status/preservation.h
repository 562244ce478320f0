// Backup power follows the dirty data: it is on exactly while the cache may hold the only copy of something.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// A source that was there has gone. It isn't trusted again before the next start, or SET_CACHE.
extern shared<bool> battery_hot_removed_flag;

// To be called before dirty data enters the cache, in the same hold of the global lock. Any context; it keeps the lock.
void turn_batteries_on();

// Any context. When data that was restored is thereby done with, a task that may wait gives the global lock up for
// clear_restore_brownout, and any other leaves that to the background task.
void turn_batteries_off();
void turn_batteries_off_if_cache_empty();

// Has the module forget the data that it has restored, and erase its flash. It gives the global lock up.
void clear_restore_brownout();
void finish_deferred_restore();  // the background task

// Only update_battery_status sees the end of it.
bool flash_erase_is_running();

// Counts the sources anew. Task context; it gives the global lock up.
void update_battery_status();

bool batteries_on();

// Data may be nowhere but in the module, which therefore must stay armed, and its flash as it is.
bool module_may_hold_only_copy();

// There is no source that write-back would have to wait for.
bool batteries_charged();

}  // namespace tarvo
