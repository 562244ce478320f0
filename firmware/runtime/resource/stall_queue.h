// The tasks that wait for a pool, oldest first.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {

// Guarded by the pool's lock. A task enters the queue under that lock and suspends itself after releasing it; the
// wake-up is a token, so one that comes in between is not lost.
class stall_queue {
public:
    static constexpr unsigned SLOTS = MAX_TASKS;
    static constexpr int NOBODY = TASK_NONE;

    bool empty() const { return count_ == 0; }

    // Enters the calling task. `amount` is what it waits for, where that varies.
    void enter(u32 amount = 0);

    // Takes out the oldest task that is content with `available`.
    int take(u32 available = 0);

private:
    struct waiter {
        int task_id;
        u32 amount;
    };

    waiter waiters_[SLOTS];
    unsigned count_;
};

// Suspends a task that has entered a queue, without the global lock.
void suspend_for_resource();

// The two ends of a pool of requests. `pop` and `push` run under the lock; `pop` gives null when the pool is empty.
template <typename Pop>
auto *pop_or_wait(OS_SpinLock &lock, stall_queue &stalled, shared<u32> &stall_count, Pop pop)
{
    for (;;) {
        {
            spin_guard guard(lock);
            if (auto *request = pop())
                return request;
            stalled.enter();
        }
        ++stall_count;
        suspend_for_resource();
    }
}

template <typename Request, typename Push>
void push_and_wake(OS_SpinLock &lock, stall_queue &stalled, Request *request, Push push)
{
    int waiter;
    {
        spin_guard guard(lock);
        DEBUG_ASSERT(!request->is_free);
        if (request->is_free)
            return;
        push(request);
        if (stalled.empty())
            return;
        waiter = stalled.take();
    }
    wake_suspended_task(waiter);
}

}  // namespace tarvo
