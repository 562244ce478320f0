#include "platform/timer.h"

#include <algorithm>
#include <mutex>

#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {
namespace {

constexpr u64 SYNC_POLL_US = 100;
constexpr u64 FARTHEST_JIFFY = NO_DEADLINE / NS_PER_JIFFY;

leaf_lock timers_lock;
timer_list *pending_timers;  // the earliest first
timer_list *running_timer;
bool stopping;
thread timer_thread;

// Needs timers_lock held.
bool unlink(timer_list *timer)
{
    if (!timer->pending)
        return false;
    timer_list **link = &pending_timers;
    while (*link != timer)
        link = &(*link)->next;
    *link = timer->next;
    timer->pending = false;
    return true;
}

void serve_timers()
{
    for (;;) {
        const u64 now = jiffies();
        std::unique_lock guard(timers_lock);
        running_timer = nullptr;
        if (stopping)
            return;

        timer_list *next = pending_timers;
        if (!next || next->expires > now) {
            const u64 deadline = next ? next->expires * NS_PER_JIFFY : NO_DEADLINE;
            guard.unlock();
            park(deadline, "the next timer");
            continue;
        }

        unlink(next);
        running_timer = next;
        const timer_list due = *next;
        guard.unlock();

        interrupt_scope scope;
        due.function(due.data);
    }
}

void audit_timers(std::vector<std::string> &leftovers)
{
    std::lock_guard guard(timers_lock);
    if (pending_timers || running_timer)
        leftovers.push_back("a timer");
}

void forget_timers()
{
    timer_thread = {};
    pending_timers = running_timer = nullptr;
}

const kernel_service timer_service(audit_timers, forget_timers);

}  // namespace

void start_timers()
{
    stopping = false;
    timer_thread = thread("timers", serve_timers, thread::kernel);
}

void stop_timers()
{
    {
        std::lock_guard guard(timers_lock);
        stopping = true;
    }
    unpark(timer_thread.context());
    timer_thread.join();
}

void init_timer(timer_list *timer, void (*function)(void *), void *data)
{
    *timer = {.function = function, .data = data};
}

void __mod_timer(timer_list *timer, u64 expires)
{
    expires = std::clamp(expires, jiffies() + 1, FARTHEST_JIFFY);

    std::lock_guard guard(timers_lock);
    unlink(timer);
    timer_list **link = &pending_timers;
    while (*link && (*link)->expires <= expires)
        link = &(*link)->next;
    timer->expires = expires;
    timer->pending = true;
    timer->next = *link;
    *link = timer;

    if (pending_timers == timer && current_context() != timer_thread.context())
        unpark(timer_thread.context());
}

bool timer_pending(const timer_list *timer)
{
    std::lock_guard guard(timers_lock);
    return timer->pending;
}

bool del_timer_sync(timer_list *timer)
{
    might_sleep("a timer's routine");

    // The routine may arm its timer again, so it is deleted once more after each wait.
    bool was_pending = false;
    for (;;) {
        {
            std::lock_guard guard(timers_lock);
            was_pending |= unlink(timer);
            if (running_timer != timer || in_interrupt())
                return was_pending;
        }
        udelay(SYNC_POLL_US);
    }
}

}  // namespace tarvo
