/*
 * Creates the firmware's tasks, tells which one is running, and suspends, wakes and stops them. A
 * task's id is its index in both the thread and the mailbox table, and the running task is found
 * by comparing thread handles. To stop, a shared flag is set and all waiters are woken; each task
 * then learns of it from thread_exit, counts itself out and returns, while the stopping side joins
 * the threads until a common deadline.
 */
#include "firmware/runtime/tasks/task_control.h"

#include "firmware/commands/hooks.h"
#include "firmware/entry_points.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/threads.h"
#include "platform/kthread.h"
#include "platform/log.h"
#include "platform/wait.h"

namespace tarvo {

shared<s32> g_num_threads_running;
shared<u32> threads_should_stop;

namespace {

constexpr u32 STOP_LIMIT_TICKS = 21 * TICKS_PER_SECOND;

constexpr const char *task_names[MAX_TASKS] = {
    "PAL_EVENT", "ERROR",     "PARSE", "CMPLT",  "FLUSH",    "BKGND", "SERVICES", "IDLE",   "HEARTBEAT", "DISPATCH",
    "DQSORT",    "LUC_FLUSH", "DMA",   "MAPPER", "RF_CMPLT", "BH",    "MAPPER2",  "CMPLT2", "DMA2",
};

// Both are complete before the first task runs.
OS_Thread task[MAX_TASKS];
u32 mailbox[MAX_TASKS];

// Null in an interrupt, a timer or a thread of the host.
const OS_Thread *current_thread()
{
    const task_struct *caller = current_context();
    for (int id = 0; thread_id_valid(id); id++) {
        if (task[id].handle == caller)
            return &task[id];
    }
    return nullptr;
}

void OS_thread_stop()
{
    printk("selmo: OS_thread_stop: Setting threads_should_stop flag\n");
    threads_should_stop = 1;
    OS_wake_all_waiters();

    // A task that was never resumed would start only to find the firmware half gone.
    for (const OS_Thread &thread : task) {
        // A cancelled task never reaches thread_exit, so it is counted out here.
        if (thread.handle && kthread_cancel(thread.handle))
            g_num_threads_running--;
    }
}

}  // namespace

bool task_create(int id, void (*entry)())
{
    // The mailbox comes first, so that a task that exists can always be suspended and woken.
    if (OS_queue_create(&mailbox[id], task_names[id]) != OS_SUCCESS) {
        UART_Print(0, "Task Init Failed 5\n");
        return false;
    }
    if (const int result = OS_thread_create(&task[id], task_names[id], entry)) {
        UART_Print(0, "Task 0x%x Init Failed 3 0x%x\n", id, result);
        return false;
    }
    // Counted when created, not when started; a task that never starts has to be counted out as
    // well.
    g_num_threads_running++;
    return true;
}

void task_start(int id)
{
    if (thread_id_valid(id))
        OS_thread_resume(&task[id]);
}

int current_task_id()
{
    const OS_Thread *thread = current_thread();
    // The distance from the start of the table is the id: &task[6] gives 6.
    return thread ? static_cast<int>(thread - task) : TASK_NONE;
}

const char *get_thread_name_by_id(int id)
{
    if (id == TASK_NONE)
        return "ISR";
    // Checked against all the names, not the created tasks: 12 gives "DMA" although
    // thread_id_valid(12) is false.
    return id >= 0 && id < MAX_TASKS ? task_names[id] : "Unknown";
}

bool thread_id_valid(int id)
{
    return id >= 0 && id < CREATED_TASKS;
}

u32 task_current_stack_size()
{
    const int id = current_task_id();
    if (id == TASK_NONE)
        return 0;
    return id == TASK_SERVICES ? 4 * KiB : 16 * KiB;
}

bool may_wait_for_drives()
{
    const int id = current_task_id();
    return id != TASK_NONE && id != TASK_CMPLT;
}

void suspend_until_complete()
{
    const int id = current_task_id();
    if (id == TASK_NONE)
        return LOCKUP(LU_NU_INVALID_TASK_ID, 0, nullptr);

    interrupts_on unlocked;
    OS_queue_receive(mailbox[id]);
}

void wake_suspended_task(int id)
{
    if (!thread_id_valid(id))
        return;
    interrupts_on unlocked;
    OS_queue_send(mailbox[id]);
}

bool thread_exit()
{
    // Each true answer lowers the count, so a task that asked again instead of returning would be
    // counted out twice.
    if (!threads_should_stop)
        return false;
    printk("Exiting thread... thread ID = 0x%x\n", current_task_id());
    g_num_threads_running--;
    return true;
}

void stop_all_threads()
{
    printk("%s: Calling OS_thread_stop\n", __func__);
    OS_thread_stop();
    wait_for_tasks_to_leave(STOP_LIMIT_TICKS);
}

bool wait_for_tasks_to_leave(u32 ticks)
{
    const u64 deadline = jiffies() + ticks;
    const others_turn meanwhile;
    for (const OS_Thread &thread : task) {
        const u64 now = jiffies();
        // All joins share one deadline: if the first takes 15 of 21 seconds, 6 remain for the
        // others. Once it has passed the rest is 0, as the unsigned difference would wrap to a
        // huge wait. The caller is skipped because it would wait for itself.
        if (thread.handle && thread.handle != current_context() &&
            !kthread_join(thread.handle, deadline > now ? deadline - now : 0))
            return false;
    }
    return true;
}

}  // namespace tarvo
