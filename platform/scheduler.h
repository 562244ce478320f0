// The one scheduler that everything which waits is built on: contexts, the clock, parking and spinlocks.
//
// In real mode contexts are threads that run in parallel on the machine's clock. In simulated mode one runs at a
// time, the next is picked from a seed, and when all wait the clock jumps to the next deadline. A loop that polls must
// therefore call the kernel on every turn (udelay will do), or nobody else ever runs.
#pragma once
#include "platform/types.h"

namespace tarvo {

// An execution context: a thread, an interrupt line or the timers. The record outlives the context.
struct task_struct;

task_struct *current_context();
bool in_interrupt();   // in an interrupt handler or a timer routine
bool irqs_disabled();  // in an interrupt handler, or holding a spinlock

constexpr u64 NS_PER_US = 1000;
constexpr u64 NS_PER_MS = 1000 * NS_PER_US;
constexpr u64 NS_PER_SECOND = 1000 * NS_PER_MS;
constexpr u64 NO_DEADLINE = ~u64{0};

// The time since the scheduler started.
u64 clock_ns();

// Sleeps until unpark() or the deadline, and perhaps less: callers test their condition in a loop. An unpark that
// comes first is not lost. `reason` is what a report of stuck contexts says.
void park(u64 deadline_ns, const char *reason);
void unpark(task_struct *context);

// Within its scope, sleepers that the context wakes start only when the scope ends, or the context waits or flushes.
// Each then finds all its work at once, and is woken once in place of once for every piece.
class wake_batch {
public:
    wake_batch();
    ~wake_batch() noexcept(false);  // the context may be killed in work that it has borrowed
    wake_batch(const wake_batch &) = delete;

    void flush();

    // For a loop that may go on for long: flushes when that was last done more than a tenth of a millisecond ago.
    void flush_when_old();

private:
    u64 flushed_ns_ = clock_ns();
};

void sleep_ns(u64 duration_ns);

// Waits without sleeping, as far as the rules are concerned: allowed in every context and under every lock.
void udelay(u64 microseconds);

// Reports a fault when the caller must not sleep.
void might_sleep(const char *reason);

// Free when zeroed. Not recursive. Its holder runs with interrupts off and must not sleep.
struct spinlock_t {
    u32 state;
    u32 rank;  // 1 to 31: taking it while holding one of this rank or a higher one is a fault. 0 is not checked
    task_struct *owner;
};

void spin_lock_init(spinlock_t *lock, u32 rank = 0);
void spin_lock(spinlock_t *lock);
void spin_unlock(spinlock_t *lock);

// The highest rank among the spinlocks that the caller holds, or 0.
u32 highest_rank_held();

inline bool spin_is_held_by_caller(const spinlock_t *lock)
{
    const task_struct *owner = __atomic_load_n(&lock->owner, __ATOMIC_RELAXED);
    return owner && owner == current_context();
}

class spinlock_guard {
public:
    explicit spinlock_guard(spinlock_t &lock) : lock_(lock) { spin_lock(&lock_); }
    ~spinlock_guard() { spin_unlock(&lock_); }
    spinlock_guard(const spinlock_guard &) = delete;

private:
    spinlock_t &lock_;
};

// For the kernel's and the machine's own records; free when zeroed. Its holder neither waits nor takes a spinlock,
// and the simulated scheduler never switches away from him, so the lock is never left held when contexts are killed.
struct leaf_lock {
    u32 state = 0;

    void lock();
    void unlock();
};

}  // namespace tarvo
