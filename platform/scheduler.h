// The one scheduler that everything which waits is built on: contexts, the clock, parking and spinlocks.
//
// Contexts are fibers. In real mode a few threads run them on the machine's clock (workers.cpp). In simulated mode one
// runs at a time, the next is picked from a seed, and when all wait the clock jumps to the next deadline. A loop that
// polls must therefore call the kernel on every turn (udelay will do), or nobody else ever runs.
//
// A context may go on in another thread after any call that waits, takes a lock or steps aside. So errno is read before
// the next such call.
#pragma once
#include "platform/types.h"

namespace tarvo {

// An execution context: a thread, an interrupt line or the timers. The record outlives the context.
struct task_struct;

// The caller's. The compiler must not go on with an earlier thread's, as it would with a plain variable.
inline task_struct *current_context()
{
    task_struct *context;
    asm volatile("mov tarvo_current_context@gottpoff(%%rip), %0\n\tmov %%fs:(%0), %0" : "=r"(context));
    return context;
}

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

// The caller's turn may take long, as it may wait for the system. So others run meanwhile. Does nothing without a
// scheduler.
void step_aside();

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
