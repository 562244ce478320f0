// Waiting for something that wakes nobody when it happens, by looking once a tick.
//
// For tasks, with no spinlock held. `done` is asked at once and again after each tick, under the global lock if the
// caller holds that. In between the lock is given up, and `each_tick` runs before the sleep.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

inline void only_sleep() {}

// One dispatch round.
void dispatch_while_waiting();

// False when `limit_ticks` have been slept in vain.
template <typename Done, typename Step = void (*)()>
[[nodiscard]] bool wait_until(Done done, u32 limit_ticks, Step each_tick = only_sleep)
{
    for (u32 ticks = 0; !done(); ticks++) {
        if (ticks == limit_ticks)
            return false;
        interrupts_on unlocked;
        each_tick();
        OS_sleep(1);
    }
    return true;
}

// The caller's comment says what ends the wait.
template <typename Done, typename Step = void (*)()>
void wait_without_limit(Done done, Step each_tick = only_sleep)
{
    while (!done()) {
        interrupts_on unlocked;
        each_tick();
        OS_sleep(1);
    }
}

// The same two for code that may run in the Parse task. Retries and queued requests go on only in a dispatch round,
// so a handler that merely slept could wait for a request that waits for the handler.

template <typename Done>
[[nodiscard]] bool dispatch_until(Done done, u32 limit_ticks)
{
    return wait_until(done, limit_ticks, dispatch_while_waiting);
}

template <typename Done, typename Step = void (*)()>
void dispatch_without_limit(Done done, Step each_tick = only_sleep)
{
    wait_without_limit(done, [&] {
        dispatch_while_waiting();
        each_tick();
    });
}

// Work that waits for drives, and that only one task may do at a time. Whoever has the turn must not dispatch: the
// command that he would run might ask for it too. So he waits only for drives, whose commands time out.
class turn_guard {
public:
    explicit turn_guard(shared<bool> &taken) : taken_(taken)
    {
        dispatch_without_limit([&] { return !taken.exchange(true); });
    }
    ~turn_guard() { taken_ = false; }
    turn_guard(const turn_guard &) = delete;

private:
    shared<bool> &taken_;
};

}  // namespace tarvo
