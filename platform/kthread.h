// The module's threads.
#pragma once
#include "platform/scheduler.h"

namespace tarvo {

// The thread is created asleep. Null on failure.
task_struct *vmklnx_kthread_create(int (*entry)(void *), void *argument, const char *name);

// Starts a thread that was created asleep; does nothing to one that has started.
void wake_up_process(task_struct *thread);

// Ends a thread that never started, without running it. False when it has started.
bool kthread_cancel(task_struct *thread);

// Waits until the thread has returned from its entry. False when the time ran out.
bool kthread_join(task_struct *thread, u64 ticks);

unsigned num_online_cpus();

}  // namespace tarvo
