// The Flush task, which writes dirty lines to the drives, and how others get it to run.
#pragma once
#include "firmware/records/cache_state.h"

namespace tarvo {

void Flush_Task();

// ---- Any context, global lock held.

void wake_flush_task();

// After a posted write. It leaves the task asleep if that would not flush the volume's lines yet.
void wake_flush_task_for(const cache_volume_record &volume);

}  // namespace tarvo
