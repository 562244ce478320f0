// What the parts of the kernel know of each other. Nothing outside this folder includes it.
#pragma once
#include <atomic>
#include <functional>
#include <pthread.h>
#include <string>
#include <vector>

#include "platform/kernel.h"
#include "platform/pci_bus.h"
#include "platform/wait.h"

namespace tarvo {

// ---- Contexts.

enum class context_role { software, hardware, module };

struct fiber;

// What parking.cpp remembers of a context. Only the context itself uses it.
struct parking_habits {
    std::vector<task_struct *> owed_wakes;
    std::vector<task_struct *> borrowed;  // sleepers whose quick work it has yet to run
    task_struct *standing_in_for = nullptr;
    bool last_wait_was_short = false;
};

struct task_struct {
    std::string name;
    context_role role = context_role::software;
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
    int wake_batches = 0;

    // Real mode.
    std::atomic<u32> token{0};
    std::atomic<bool> watching{false};                  // asleep by its token, though its thread still runs
    std::atomic<u64> deadline_ns{0};                    // of its latest sleep
    const std::function<bool()> *quick_work = nullptr;  // what it lends while it sleeps
    parking_habits parking;
    pthread_t thread{};
    bool joinable = false;

    // Simulated mode.
    fiber *simulated = nullptr;
};

// The context does not run before start_context().
task_struct *create_context(std::string name, context_role role, std::function<void()> body);
void start_context(task_struct *context);

// What every context runs, on its own stack.
void run_context(task_struct *context);
void set_current_context(task_struct *context);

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

// Within its scope the real clock jumps to the next deadline whenever every context sleeps, as the simulated one always
// does. The wall clock is not touched.
class idle_time_skipped {
public:
    idle_time_skipped();
    ~idle_time_skipped();
};

// Uptime does not start at 0, which much software takes for "never".
constexpr u64 CLOCK_START_NS = 100 * NS_PER_SECOND;

// ---- Parking in real mode. `self` is the calling context.

timespec as_timespec(u64 ns);
void futex_wait(void *word, u32 expected, u64 limit_ns);
void futex_wake(void *word);

namespace parking {

// By how much idle_time_skipped has put the clock ahead.
extern std::atomic<u64> skipped_ns;

void park(task_struct *self, u64 deadline_ns);
void unpark(task_struct *self, task_struct *sleeper);

// Wakes whom the context owes a wake, and those whose work it has borrowed and not begun.
void pay_owed_wakes(task_struct *self);

// The same, but runs the borrowed work itself. No lock may be held.
void run_borrowed_work(task_struct *self);

// For a context that was killed in the middle of borrowed work.
void abandon_borrowed_work(task_struct *self);

}  // namespace parking

// ---- The simulated scheduler.

namespace simulation {

void start(task_struct *first, u64 seed);
void stop();
void start_context(task_struct *context);
u64 now_ns();
void step();
void park(u64 deadline_ns);
void unpark(task_struct *context);
void delay(u64 duration_ns);
void wait_for_lock(const spinlock_t *lock);
void lock_released(const spinlock_t *lock);
void interrupt_wait(task_struct *context);
void forbid_switches();
void allow_switches();
std::string backtrace_of(task_struct *context);

}  // namespace simulation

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
