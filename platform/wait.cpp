#include "platform/wait.h"

#include <ctime>
#include <mutex>

#include "platform/internal.h"

namespace tarvo {
namespace {

// Simulated runs all start at the same moment, 1 January 2020.
constexpr s64 SIMULATED_EPOCH_SECONDS = 1577836800;

// Needs the queue's lock held, and releases it: a waiter that woke while it was held would only wait for it again.
// The queue may be gone as soon as the lock is free, but a context's record never is.
void unlock_and_wake(wait_queue_head_t &queue)
{
    task_struct *first = queue.first ? queue.first->context : nullptr;
    for (waiter *it = first ? queue.first->next : nullptr; it; it = it->next)
        unpark(it->context);
    queue.lock.unlock();

    if (first)
        unpark(first);
    preemption_point();
}

}  // namespace

void do_gettimeofday(wall_time *time)
{
    if (is_simulated()) {
        const u64 now = clock_ns();
        *time = {SIMULATED_EPOCH_SECONDS + s64(now / NS_PER_SECOND), s64(now % NS_PER_SECOND / NS_PER_US)};
        return;
    }
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    *time = {now.tv_sec, now.tv_nsec / s64(NS_PER_US)};
}

void msleep(unsigned milliseconds)
{
    sleep_ns(milliseconds * NS_PER_MS);
}

waiter::waiter(wait_queue_head_t &joined) : queue(joined), context(current_context())
{
    std::lock_guard guard(queue.lock);
    (queue.last ? queue.last->next : queue.first) = this;
    queue.last = this;
}

waiter::~waiter()
{
    std::lock_guard guard(queue.lock);
    waiter *previous = nullptr;
    for (waiter *it = queue.first; it != this; it = it->next)
        previous = it;
    (previous ? previous->next : queue.first) = next;
    if (queue.last == this)
        queue.last = previous;
}

void wake_up(wait_queue_head_t *queue)
{
    queue->lock.lock();
    unlock_and_wake(*queue);
}

void complete(completion *event)
{
    event->waiters.lock.lock();
    event->done++;
    unlock_and_wake(event->waiters);
}

bool try_wait_for_completion(completion *event)
{
    preemption_point();
    std::lock_guard guard(event->waiters.lock);
    if (event->done == 0)
        return false;
    event->done--;
    return true;
}

bool wait_for_completion_until(completion *event, u64 deadline_ns)
{
    return wait_event_until(event->waiters, deadline_ns, [event] { return try_wait_for_completion(event); });
}

void wait_for_completion(completion *event)
{
    wait_for_completion_until(event, NO_DEADLINE);
}

bool wait_for_completion_timeout(completion *event, u64 ticks)
{
    return wait_for_completion_until(event, deadline_in_jiffies(ticks));
}

void sema_init(semaphore *sem, u32 count)
{
    *sem = {{.done = count}};
}

void down(semaphore *sem)
{
    wait_for_completion(&sem->units);
}

int down_trylock(semaphore *sem)
{
    return !try_wait_for_completion(&sem->units);
}

void up(semaphore *sem)
{
    complete(&sem->units);
}

}  // namespace tarvo
