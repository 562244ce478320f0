// Time, and the ways a thread waits: wait queues, completions and semaphores. All of them are ready when zeroed.
#pragma once
#include "platform/scheduler.h"

namespace tarvo {

constexpr unsigned HZ = 100;
constexpr u64 NS_PER_JIFFY = NS_PER_SECOND / HZ;

inline u64 jiffies()
{
    return clock_ns() / NS_PER_JIFFY;
}

// What jiffies() counts, up to one late, but at a seventh of the price: for ages and statistics.
u64 coarse_jiffies();

// The moment at which `ticks` more jiffies have been counted.
inline u64 deadline_in_jiffies(u64 ticks)
{
    return (jiffies() + ticks) * NS_PER_JIFFY;
}

struct wall_time {
    s64 tv_sec;
    s64 tv_usec;
};

void do_gettimeofday(wall_time *time);
void msleep(unsigned milliseconds);

struct waiter;

struct wait_queue_head_t {
    leaf_lock lock;
    waiter *first = nullptr;
    waiter *last = nullptr;
};

// The calling context's place in a wait queue, for as long as the object lives.
struct waiter {
    explicit waiter(wait_queue_head_t &queue);
    ~waiter();
    waiter(const waiter &) = delete;

    wait_queue_head_t &queue;
    task_struct *context;
    waiter *next = nullptr;
};

// Any context. Every waiter tests its condition again.
void wake_up(wait_queue_head_t *queue);

// Sleeps until `condition()` holds (true) or the deadline has passed (false). The condition runs with no lock held.
template <typename Condition>
bool wait_event_until(wait_queue_head_t &queue, u64 deadline_ns, Condition condition)
{
    might_sleep("a wait queue");
    if (condition())
        return true;

    waiter place(queue);
    while (!condition()) {
        if (deadline_ns != NO_DEADLINE && clock_ns() >= deadline_ns)
            return false;
        park(deadline_ns, "a wait queue");
    }
    return true;
}

template <typename Condition>
void wait_event(wait_queue_head_t &queue, Condition condition)
{
    wait_event_until(queue, NO_DEADLINE, condition);
}

template <typename Condition>
bool wait_event_timeout(wait_queue_head_t &queue, u64 ticks, Condition condition)
{
    return wait_event_until(queue, deadline_in_jiffies(ticks), condition);
}

// A completion counts: each complete() lets one wait through. Its waiter may destroy it as soon as the wait returns.
struct completion {
    wait_queue_head_t waiters;
    u32 done = 0;
};

void complete(completion *event);  // any context
void wait_for_completion(completion *event);
bool wait_for_completion_timeout(completion *event, u64 ticks);  // false when the time ran out
bool wait_for_completion_until(completion *event, u64 deadline_ns);
bool try_wait_for_completion(completion *event);

struct semaphore {
    completion units;
};

void sema_init(semaphore *sem, u32 count);
void down(semaphore *sem);
int down_trylock(semaphore *sem);  // 0 when taken
void up(semaphore *sem);           // any context

}  // namespace tarvo
