// The Flush task, which writes dirty lines to the drives, and how others get it to run.
#pragma once
#include "firmware/records/cache_state.h"

namespace tarvo {

void Flush_Task();

// ---- Any context, global lock held.

void wake_flush_task();

// After a posted write. It leaves the task asleep if that would not flush the volume's lines yet.
void wake_flush_task_for(const cache_volume_record &volume);

// ---- Parse task, with or without the lock, which is given up meanwhile.

// Waits until the Flush task has had a look at the queue.
void let_flush_task_run();

// Between two commands: `let_flush_task_run` if writes are waiting for lines and few flushes are in flight.
void let_flush_task_catch_up();

}  // namespace tarvo
