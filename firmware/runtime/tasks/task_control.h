// The firmware's tasks: who am I, and how a task is suspended, woken and stopped. What each runs is in task_table.cpp.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

enum task_id : int {
    TASK_NONE = -1,  // an interrupt, a timer or a thread of the host
    TASK_PAL_EVENT = 0,
    TASK_ERROR = 1,
    TASK_PARSE = 2,
    TASK_CMPLT = 3,
    TASK_FLUSH = 4,
    TASK_BKGND = 5,
    TASK_SERVICES = 6,
    TASK_IDLE = 7,
    TASK_HEARTBEAT = 8,
    TASK_DISPATCH = 9,
    TASK_DQSORT = 10,
    TASK_LUC_FLUSH = 11,
    TASK_DMA = 12,
    TASK_MAPPER = 13,
    TASK_RF_CMPLT = 14,
    TASK_BH = 15,
    TASK_MAPPER2 = 16,
    TASK_CMPLT2 = 17,
    TASK_DMA2 = 18,
};
constexpr int MAX_TASKS = 19;
constexpr int CREATED_TASKS = 10;  // the ids from here on have only a name

extern shared<s32> g_num_threads_running;
extern shared<u32> threads_should_stop;

// Creates the task asleep, with its mailbox. False after a message.
[[nodiscard]] bool task_create(int id, void (*entry)());

// Starts a task that was created asleep; does nothing to one that runs.
void task_start(int id);

int current_task_id();
const char *get_thread_name_by_id(int id);  // nothing calls it
bool thread_id_valid(int id);
u32 task_current_stack_size();  // nothing calls it

// Only a task can be suspended, and the Complete task would wait for a completion that it has to make itself.
bool may_wait_for_drives();

#define assert_in_task(id) assert_context(current_task_id() == (id))
#define assert_may_wait_for_drives() assert_context(may_wait_for_drives())

// A wake-up is a token: it may come before the suspend, and there must be exactly one for each. Both routines drop
// the global lock meanwhile when the caller holds it. Suspending outside a task is a lock-up.
void suspend_until_complete();
void wake_suspended_task(int id);

// Every task asks once per pass, and returns from its entry when the answer is true: it has been counted out.
bool thread_exit();

// Tells every task to leave, and waits up to 21 seconds for all but the caller.
void stop_all_threads();

// For the unload: waits until no task runs any more. False when some are still there after `ticks`.
bool wait_for_tasks_to_leave(u32 ticks);

}  // namespace tarvo
