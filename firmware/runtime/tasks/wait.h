// Waiting for something that wakes nobody when it happens, by looking once a tick.
//
// For tasks, with no spinlock held. `done` is asked at once and again after each tick, under the global lock if the
// caller holds that. In between the lock is given up, and `each_tick` runs before the sleep.
//
// A command's handler may wait with these, or with any other wait of the runtime, for as long as it takes: the host's
// reads and writes go on meanwhile, and so do the retries that it may be waiting for. So it looks at shared state again
// after each wait, and says with a host_io_held (commands/hooks.h) what they must not find half done.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

inline void only_sleep() {}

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

// Work that waits for drives, and that only one task may do at a time.
class turn_guard {
public:
    explicit turn_guard(shared<bool> &taken) : taken_(taken)
    {
        // Whoever has it waits only for drives, whose commands time out.
        wait_without_limit([&] { return !taken.exchange(true); });
    }
    ~turn_guard() { taken_ = false; }
    turn_guard(const turn_guard &) = delete;

private:
    shared<bool> &taken_;
};

}  // namespace tarvo
