/*
 * Runs a task's plain entry function in a kernel thread. The OS_Thread is itself the thread's
 * argument, so it must outlive the thread's start.
 */
#include "firmware/runtime/rtos_lin/threads.h"

#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/kthread.h"
#include "platform/log.h"

namespace tarvo {
namespace {

int run_thread(void *thread)
{
    static_cast<OS_Thread *>(thread)->entry();
    return 0;
}

}  // namespace

os_status OS_thread_create(OS_Thread *thread, const char *name, void (*entry)())
{
    *thread = {name, entry, vmklnx_kthread_create(run_thread, thread, name)};
    if (thread->handle)
        return OS_SUCCESS;
    printk("kthread_create failed\n");
    return OS_ERROR;
}

void OS_thread_resume(OS_Thread *thread)
{
    // The handle is null when creation failed; there is nothing to wake then.
    if (thread->handle)
        wake_up_process(thread->handle);
}

}  // namespace tarvo
