// What the parts of the kernel know of each other. Nothing outside this folder includes it.
#pragma once
#include <atomic>
#include <functional>
#include <string>
#include <vector>

#include "platform/fiber.h"
#include "platform/kernel.h"
#include "platform/pci_bus.h"
#include "platform/wait.h"

namespace tarvo {

// ---- Contexts.

struct worker;

struct task_struct {
    std::string name;
    context_role role = context_role::program;
    std::function<void()> body;

    std::atomic<bool> started{false};
    std::atomic<bool> finished{false};
    std::atomic<bool> killed{false};
    std::atomic<bool> halted{false};  // killed, and it has stopped doing anything
    std::atomic<const char *> waits_for{nullptr};
    wait_queue_head_t joiners;

    // Only the context itself uses these.
    bool in_interrupt = false;
    bool unwinding = false;
    int spinlocks_held = 0;
    u32 ranks_held = 0;  // a bit for each rank

    // These need the scheduler's lock.
    enum { running, ready, parked, delayed } state = running;
    bool has_run = false;
    bool unparked = false;  // its next park, or the one it is in, ends at once
    u64 deadline_ns = NO_DEADLINE;
    fiber_stack stack;

    // Simulated mode.
    const spinlock_t *awaited_lock = nullptr;

    // Real mode.
    worker *on = nullptr;                 // that runs it
    worker *aside = nullptr;              // that has run it aside
    std::atomic<bool> takes_long{false};  // its turn, or the last one
};

// The context does not run before start_context().
task_struct *create_context(std::string name, context_role role, std::function<void()> body);
void start_context(task_struct *context);

std::vector<task_struct *> living_contexts();
void kill_software_contexts();

// A point at which the simulated scheduler moves the clock and may run somebody else.
void preemption_point();

// Runs an interrupt handler or a timer routine under the rules of its context.
class interrupt_scope {
public:
    interrupt_scope();
    ~interrupt_scope();
};

// Uptime does not start at 0, which much software takes for "never".
constexpr u64 CLOCK_START_NS = 100 * NS_PER_SECOND;

// ---- What both modes share. It needs the scheduler's lock held, which simulated mode can do without. Whoever switches
// to another context passes the lock on to it.

void lock_scheduler();
void unlock_scheduler();

// The contexts that have not ended, in the order of their start.
extern std::vector<task_struct *> living;

// No deadline of a living context is earlier.
extern u64 next_deadline_ns;

void make_ready(task_struct *context);
void wake_those_due(u64 now_ns);

// The caller waits in this state, and others run.
void block(decltype(task_struct::state) state, u64 deadline_ns);

// Returns when somebody switches back to the caller, perhaps on another thread.
void switch_to(task_struct *next);
[[noreturn]] void exit_to(task_struct *next);

// ---- Simulated mode: who runs next, and the clock.

namespace simulation {

void start(u64 seed);
void stop();
void add_ready(task_struct *context);
task_struct *pick_next();
u64 now_ns();
void pass_time();
void step();
void delay(u64 duration_ns);
void wait_for_lock(const spinlock_t *lock);
void lock_released(const spinlock_t *lock);
void interrupt_wait(task_struct *context);
void forbid_switches();
void allow_switches();

}  // namespace simulation

// ---- The same in real mode.

timespec as_timespec(u64 ns);
void futex_wait(void *word, u32 expected, u64 limit_ns);
void futex_wake(void *word);
void wake_after_unlock(void *word);  // of the scheduler

void set_current_context(task_struct *context);

namespace workers {

// How much idle time has been skipped: see idle_time_skipped.
extern std::atomic<u64> skipped_ns;

void start(task_struct *first);
void stop();
void add_ready(task_struct *context);
task_struct *pick_next();
void step_aside();
void skip_idle_time(bool on);

}  // namespace workers

// ---- Backtraces.

// With names and lines, which takes a while.
std::string symbolic_backtrace();
void forget_symbols();

// ---- Timers.

void start_timers();
void stop_timers();

// ---- Memory and PCI.

void set_module_heap_limit(size_t bytes);

bool in_kernel_memory(u64 address, size_t bytes);
bool in_reserved_memory(u64 address, size_t bytes);

// Gives the window an address, and routes the register accesses there to the function.
u64 place_window(pci_function &function, unsigned bar);
void clear_windows();

void enumerate_pci();

// An interrupt number belongs to a function; only its first vector is ever raised.
void route_irq(unsigned irq, pci_function &function, bool raised_here);
void unroute_irq(unsigned irq);

}  // namespace tarvo
