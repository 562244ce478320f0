// The kernel threads under the tasks. For the task table alone.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/scheduler.h"

namespace tarvo {

struct OS_Thread {
    const char *name;
    void (*entry)();
    task_struct *handle;  // null until it is created
};

// The thread stays asleep until it is resumed. There are no priorities: the kernel schedules.
os_status OS_thread_create(OS_Thread *thread, const char *name, void (*entry)());
void OS_thread_resume(OS_Thread *thread);

}  // namespace tarvo
