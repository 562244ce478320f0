// For whoever leaves writes in a drive's cache and flushes them later.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Changes with whatever may have emptied the cache: a reset, a restart of the drive, a hold. A flush vouches only for
// the writes of its own epoch. Task context; it sets the cache up again after a reset.
u32 drive_cache_epoch(unsigned drive);

}  // namespace tarvo
