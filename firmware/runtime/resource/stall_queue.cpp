// The tasks that wait for a pool, oldest first.
#include "firmware/runtime/resource/stall_queue.h"

#include <algorithm>

#include "firmware/bkgnd/hooks.h"
#include "firmware/records/hooks.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

void stall_queue::enter(u32 amount)
{
    DEBUG_ASSERT(count_ < SLOTS);
    if (count_ < SLOTS)
        waiters_[count_++] = {current_task_id(), amount};
}

int stall_queue::take(u32 available)
{
    waiter *end = waiters_ + count_;
    waiter *found = std::find_if(waiters_, end, [&](const waiter &w) { return w.amount <= available; });
    if (found == end)
        return NOBODY;

    const int task_id = found->task_id;
    std::copy(found + 1, end, found);
    count_--;
    return task_id;
}

void suspend_for_resource()
{
    interrupts_on unlocked;

    // What the rebuild waits for may be in the hands of the host requests that it is holding back.
    if (current_task_id() == TASK_BKGND && rebuild_may_hold_host_back())
        rebuild_quiesce_cancel();
    suspend_until_complete();
}

}  // namespace tarvo
