// The small real-time system that the firmware is written against, on the kernel's threads, locks and timers.
#pragma once
#include "firmware/base/lock_ranks.h"
#include "firmware/base/shared.h"
#include "platform/scheduler.h"
#include "platform/timer.h"

namespace tarvo {

enum [[nodiscard]] os_status : int;
enum os_status : int { OS_SUCCESS = 0, OS_ERROR = -1, OS_TIMED_OUT = 26 };

constexpr u32 OS_NO_WAIT = 0;
constexpr u32 OS_WAIT_FOREVER = 0xFFFFFFFF;

// 1 from load. A lock-up clears it: from then on nothing blocks, and the global lock is never released.
extern shared<u8> OS_started;

// These print to the kernel log, with a backtrace, and the firmware goes on. A failed assertion fails a test.
void debug_breakpoint(const char *file, int line, const char *function);
void debug_assert_failed(const char *condition, const char *file, const char *function, int line);

#define DBGBREAKPOINT() debug_breakpoint(__FILE__, __LINE__, __func__)
#define DEBUG_ASSERT(condition) ((condition) ? void() : debug_assert_failed(#condition, __FILE__, __func__, __LINE__))

// ---- The global lock. It stands for disabled interrupts, comes before every other lock and is not recursive.

extern spinlock_t selmo_lock;

// True while interrupts are enabled, that is while the caller does not hold the global lock.
inline bool OS_interrupt_status_get()
{
    return !spin_is_held_by_caller(&selmo_lock);
}

// Only for code that takes and releases the lock in different scopes; everything else uses the guards.
void OS_int_global_disable();
void OS_int_global_enable();

enum interrupt_operation : int { OS_INTERRUPTS_DISABLE = 0, OS_INTERRUPTS_ENABLE = 1 };
void OS_interrupt_control(int operation);  // nothing calls it

// Holds the global lock for its scope: takes it unless the caller has it already.
class interrupts_off {
public:
    interrupts_off() : taken_(OS_interrupt_status_get())
    {
        if (taken_)
            OS_int_global_disable();
    }
    ~interrupts_off()
    {
        if (taken_)
            OS_int_global_enable();
    }
    interrupts_off(const interrupts_off &) = delete;

private:
    const bool taken_;
};

// How often the global lock has been given up. It guards this too.
extern u64 global_lock_releases;

// `interrupts_off` for what has to happen in one hold of the lock: whatever gives it up in this scope, however briefly,
// fails a test.
class one_hold {
public:
    one_hold() : releases_(global_lock_releases) {}
    ~one_hold() { DEBUG_ASSERT(global_lock_releases == releases_); }
    one_hold(const one_hold &) = delete;

private:
    const interrupts_off lock_;
    const u64 releases_;
};

// Gives the global lock up for its scope, if the caller has it. Shared state must be read again afterwards.
class interrupts_on {
public:
    interrupts_on() : dropped_(!OS_interrupt_status_get())
    {
        if (dropped_)
            OS_int_global_enable();
    }
    ~interrupts_on() noexcept(false)
    {
        if (dropped_ && OS_interrupt_status_get())
            OS_int_global_disable();
    }
    interrupts_on(const interrupts_on &) = delete;

private:
    const bool dropped_;
};

#define assert_interrupts_off() DEBUG_ASSERT(!OS_interrupt_status_get())

// ---- Spinlocks. Not recursive. Each has a rank before it is first taken: from OS_InitializeSpinLock, or as
// `OS_SpinLock lock = {{.rank = RANK_INNER}}`.

struct OS_SpinLock {
    spinlock_t lock;
};

void OS_InitializeSpinLock(OS_SpinLock *lock, lock_rank rank);
void OS_AcquireSpinLock(OS_SpinLock *lock);
void OS_ReleaseSpinLock(OS_SpinLock *lock);

#define assert_spin_held(spinlock) DEBUG_ASSERT(spin_is_held_by_caller(&(spinlock).lock))

class spin_guard {
public:
    explicit spin_guard(OS_SpinLock &lock) : lock_(lock) { OS_AcquireSpinLock(&lock_); }
    ~spin_guard() { OS_ReleaseSpinLock(&lock_); }
    spin_guard(const spin_guard &) = delete;

private:
    OS_SpinLock &lock_;
};

// Gives up a held spinlock for its scope.
class spin_released {
public:
    explicit spin_released(OS_SpinLock &lock) : lock_(lock) { OS_ReleaseSpinLock(&lock_); }
    ~spin_released() noexcept(false) { OS_AcquireSpinLock(&lock_); }
    spin_released(const spin_released &) = delete;

private:
    OS_SpinLock &lock_;
};

// ---- Contexts. task_control.h has the assertions that name a task.

// Not an interrupt or a timer, and no lock is held but perhaps the global one, which a wait gives up. The host's thread
// that starts or stops the firmware counts as a task.
bool in_task_context();

// After a lock-up the console runs its commands in whichever context locked up.
#define assert_context(condition) DEBUG_ASSERT((condition) || !OS_started)
#define assert_task_context() assert_context(in_task_context())

// ---- Counters. Each returns the new value.

template <typename T>
T OS_AtomicDwordIncrement(shared<T> *counter)
{
    return ++*counter;
}

template <typename T>
T OS_AtomicDwordDecrement(shared<T> *counter)
{
    return --*counter;
}

template <typename T>
T OS_AtomicDwordExchangeAdd(shared<T> *counter, s64 amount)
{
    return *counter += amount;
}

// ---- Events. They count: each set lets one get through, whichever comes first. All tasks share the one group.

enum os_event : u32 {
    EVENT_PARSE = 0,
    EVENT_CMPLT = 4,
    EVENT_FLUSH = 8,
    EVENT_PAL = 12,
    EVENT_ERROR = 14,
    EVENT_I2C_TRANSFER = 16,
    EVENT_IDLE = 17,
    EVENT_HEARTBEAT = 18,
    EVENT_MANAGED_CABLE = 19,
    EVENT_SERVICES = 20,
    EVENT_DISPATCH = 21,
    EVENT_PARSE_TURN = 22,
    EVENT_DISPATCH_TURN = 23,
};
constexpr u32 OS_num_thread_events = 32;

// Any context, under any lock.
void OS_event_flags_set(u32 event);

// Waits up to ten ticks for each unit of `wait`; 0 waits for ever too. OS_SUCCESS or OS_TIMED_OUT.
os_status OS_event_flags_get(u32 event, u32 wait);

// Waits for the event without a limit.
inline void OS_event_flags_get(u32 event)
{
    (void)OS_event_flags_get(event, OS_WAIT_FOREVER);
}

// The `wait` of OS_event_flags_get for a limit in ticks.
constexpr u32 event_wait_ticks(u32 ticks)
{
    return div_round_up(ticks, 10);
}

// ---- Mailboxes: wake-ups that count, and carry no message.

os_status OS_queue_create(u32 *queue, const char *name);
void OS_queue_send(u32 queue);
void OS_queue_receive(u32 queue);

// Sets every event and signals every mailbox once, so that each task looks up from whatever it waits for.
void OS_wake_all_waiters();

// ---- Mutexes, for tasks. Those that are left at unload are deleted then.

struct OS_Mutex;

os_status OS_mutex_create(OS_Mutex **mutex, const char *name);
os_status OS_mutex_get(OS_Mutex *mutex, u32 wait_ticks);  // OS_ERROR when OS_NO_WAIT finds it taken, or OS_TIMED_OUT
void OS_mutex_put(OS_Mutex *mutex);
os_status OS_mutex_delete(OS_Mutex *mutex);

// ---- Semaphores, for tasks. Their creator deletes them. Nothing calls these.

struct OS_Semaphore;
constexpr u32 OS_SEMAPHORE_WAIT = 1;

os_status OS_semaphore_create(OS_Semaphore **semaphore, const char *name, u32 count);
os_status OS_semaphore_get(OS_Semaphore *semaphore, u32 wait);  // OS_NO_WAIT, or OS_SEMAPHORE_WAIT without a limit
os_status OS_semaphore_put(OS_Semaphore *semaphore);
os_status OS_semaphore_delete(OS_Semaphore *semaphore);

// ---- Time. A tick is 10 ms.

constexpr u32 TICKS_PER_SECOND = 100;
constexpr u32 MS_PER_TICK = 1000 / TICKS_PER_SECOND;
constexpr u32 TICKS_PER_MINUTE = 60 * TICKS_PER_SECOND;
constexpr u32 LP_TIMER_PER_SECOND = 100000;

// Task context, with no lock held.
void OS_sleep(u32 ticks);
void OS_thread_relinquish();

// A busy wait, for any context. Loops that poll call it on every turn.
void OS_StallExecution(u32 microseconds);

// The ticks that the master timer has counted: it stands still before that timer is created and after it stops.
u32 OS_time_get();

u32 OS_LP_Timer();
u64 OS_sys_time_get();  // seconds of the wall clock

// ---- Timers. Their routines run outside the tasks and must not sleep.

struct OS_Timer {
    u8 in_use;
    void (*callback)(void *argument);
    void *argument;
    timer_list kernel_timer;
    u32 reload;
    void (*master_callback)(void *);
};

// The timer named "TOTimer" is the master timer: it starts at once, counts the ticks, and calls `callback` every
// `reload_ticks`. Any other waits for OS_RequestTimerCall.
void OS_timer_create(OS_Timer *timer, const char *name, void (*callback)(void *), void *argument, u32 reload_ticks = 0);

// Arms the timer once. Does nothing to one that is pending, or after the master timer has stopped.
os_status OS_RequestTimerCall(OS_Timer *timer, u32 delay_us);

// Stops the timer and waits out its routine: no lock may be held.
void OS_timer_deactivate(OS_Timer *timer);

// ---- Registers and addresses.

u32 OS_ReadRegisterUlong(const void *address);
void OS_WriteRegisterUlong(void *address, u32 value);

// These know only the segments of the resource record and the cache module, and give 0 with a message otherwise.
void *OS_phys_to_virt(u64 physical);
u64 OS_virt_to_phys(const void *address);

inline u64 OS_GetPhysicalAddress(const void *address)
{
    return OS_virt_to_phys(address);
}

// One contiguous view of a host's list of `count` 16-byte scatter-gather descriptors, which must meet at page
// boundaries. With one descriptor, or with interrupts off, it is the first descriptor's memory and no more.
void *OS_GetCissBufferVirtAddrBuffer(const void *sg_list, u32 count);
void OS_FreeCissBufferVirtAddrBuffer(void *view, bool mapped);
u64 OS_SetCissBufferPhysAddr(const void *address);  // nothing calls it

// ---- The memory behind the general heap. It works from load, in any context, and never waits.

void OS_byte_pool_create(const char *name);
os_status OS_byte_allocate(void **block, u32 size);  // OS_ERROR after a message
void OS_byte_free(void *block);
u32 OS_byte_size(const void *block);  // as it was asked for

// ---- The kernel log.

// Switches the console's copy in the kernel log. 1 from load.
extern shared<u32> raidstack_sob_logging;

void linux_printk(const char *text);
PRINTF_LIKE(1, 2) void OS_DebugPrint(const char *format, ...);

}  // namespace tarvo
