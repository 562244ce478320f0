// The tasks that wait for a pool, oldest first.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Guarded by the pool's lock. A task enters the queue under that lock and suspends itself after releasing it; the
// wake-up is a token, so one that comes in between is not lost.
class stall_queue {
public:
    static constexpr unsigned SLOTS = 19;  // one for each task there can be
    static constexpr int NOBODY = -1;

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

}  // namespace tarvo
