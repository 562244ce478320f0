#include "platform/scheduler.h"

#include <bit>
#include <cstring>
#include <ctime>
#include <cxxabi.h>
#include <deque>
#include <mutex>
#include <random>
#include <unistd.h>
#include <utility>

#include "platform/internal.h"
#include "platform/kthread.h"
#include "platform/log.h"

extern "C" {
__attribute__((tls_model("initial-exec"))) thread_local tarvo::task_struct *tarvo_current_context;
}

namespace tarvo {
namespace {

// Thrown out of a wait to end a killed context. It passes through the module's frames without running anything there.
struct context_killed {};

// Between two looks at a lock that isn't free.
constexpr u64 FIRST_PAUSE_NS = 10 * NS_PER_US;
constexpr u64 LONGEST_PATIENT_PAUSE_NS = NS_PER_MS;
constexpr u64 LONGEST_PAUSE_NS = 10 * NS_PER_MS;
constexpr timespec TIME_TO_TAKE = {0, 50 * NS_PER_US};

constexpr u64 HALT_POLL_NS = 100 * NS_PER_US;
constexpr int SPINS_BEFORE_SLEEPING = 400;
constexpr u64 LONGEST_BUSY_DELAY_US = 20;

enum lock_state : u32 { FREE, TAKEN, CONTENDED };

bool simulated;
u64 clock_offset_ns;  // from the host's clock to this one

u32 scheduler_lock;
void *sleeper_to_wake;

std::deque<task_struct> contexts;
std::atomic<bool> victims_may_unwind;

// While this is set, a context that is switched to only tells where it stands and switches back.
task_struct *inspector;
std::string inspection;

leaf_lock random_lock;
std::mt19937_64 random_numbers;

u64 read_clock(clockid_t clock)
{
    if (simulated) {
        simulation::step();
        return simulation::now_ns();
    }
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec * NS_PER_SECOND + now.tv_nsec + clock_offset_ns + workers::skipped_ns;
}

bool try_take(u32 *state)
{
    u32 expected = FREE;
    return __atomic_compare_exchange_n(state, &expected, TAKEN, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED);
}

// A holder can lose its processor here, as it could not in a kernel, so a waiter spins only briefly and then looks now
// and then. To wake it for certain would cost every release an atomic exchange.
bool spin_for(u32 *state)
{
    for (int spin = 0; spin < SPINS_BEFORE_SLEEPING; spin++) {
        __builtin_ia32_pause();
        if (__atomic_load_n(state, __ATOMIC_RELAXED) == FREE && try_take(state))
            return true;
    }
    return false;
}

// Whoever only finds the lock taken again and again marks it CONTENDED. False when the waiter was told to give up.
bool sleep_for(u32 *state, const std::atomic<bool> *give_up)
{
    for (u64 pause_ns = FIRST_PAUSE_NS; !try_take(state); pause_ns = std::min(2 * pause_ns, LONGEST_PAUSE_NS)) {
        if (give_up && *give_up)
            return false;
        const bool starves = pause_ns > LONGEST_PATIENT_PAUSE_NS;
        u32 expected = TAKEN;
        if (starves)
            __atomic_compare_exchange_n(state, &expected, CONTENDED, false, __ATOMIC_RELAXED, __ATOMIC_RELAXED);
        futex_wait(state, starves ? CONTENDED : TAKEN, pause_ns);
    }
    return true;
}

// A mark that is set between the two steps is lost, and set again after a pause.
void release(u32 *state)
{
    const bool somebody_starves = __atomic_load_n(state, __ATOMIC_RELAXED) == CONTENDED;
    __atomic_store_n(state, FREE, __ATOMIC_RELEASE);
    if (somebody_starves) {
        futex_wake(state);
        nanosleep(&TIME_TO_TAKE, nullptr);  // or this context would have the lock back before the other is awake
    }
}

bool take_simulated(spinlock_t *lock)
{
    while (lock->state != FREE) {
        if (current_context()->killed)
            return false;
        lock->state = CONTENDED;
        simulation::wait_for_lock(lock);
    }
    lock->state = TAKEN;
    return true;
}

bool take_real(spinlock_t *lock, const task_struct *self)
{
    if (spin_for(&lock->state))
        return true;
    workers::step_aside();
    return sleep_for(&lock->state, &self->killed);
}

class scheduler_guard {
public:
    scheduler_guard() { lock_scheduler(); }
    ~scheduler_guard() { unlock_scheduler(); }
    scheduler_guard(const scheduler_guard &) = delete;
};

void park_without_dying(u64 deadline_ns)
{
    task_struct *self = current_context();
    const scheduler_guard guard;
    if (simulated)
        simulation::pass_time();
    if (!self->unparked)
        block(task_struct::parked, deadline_ns);
    self->unparked = false;
}

// A killed context goes on until it notices, and may meanwhile use what lies on another's stack. So none unwinds before
// all have halted.
void halt_until_all_have()
{
    current_context()->halted = true;
    while (!victims_may_unwind)
        park_without_dying(NO_DEADLINE);
}

[[noreturn]] void die()
{
    halt_until_all_have();
    current_context()->unwinding = true;
    throw context_killed{};
}

inline void die_if_killed()
{
    const task_struct *self = current_context();
    if (self->killed.load(std::memory_order_relaxed) && !self->unwinding)
        die();
}

// Even a killed context may wait for another to end, for that one has been killed too.
void await_end(task_struct *context)
{
    task_struct *self = current_context();
    waiter place(context->joiners);
    self->waits_for = "a thread to end";
    while (!context->finished) {
        if (self->killed && !self->halted)
            halt_until_all_have();
        else
            park_without_dying(NO_DEADLINE);
    }
    self->waits_for = nullptr;
}

void mark_finished(task_struct *context)
{
    context->finished = true;
    wake_up(&context->joiners);
}

void run_body(task_struct *self)
{
    try {
        die_if_killed();
        self->body();
        if (self->spinlocks_held)
            kernel_fault("%s ended with a spinlock held", self->name.c_str());
    } catch (const context_killed &) {
    }
    self->body = nullptr;
    self->spinlocks_held = 0;
    mark_finished(self);
}

// What every context runs, on its own stack.
void run_context()
{
    task_struct *self = current_context();
    self->has_run = true;
    unlock_scheduler();
    run_body(self);
    lock_scheduler();
    std::erase(living, self);
    exit_to(simulated ? simulation::pick_next() : workers::pick_next());
}

// ---- What belongs to a thread. A context may go on in another one after a switch, and the compiler must not go on
// with the place where the old one has its variable. So these routines are never inlined.

struct exception_state {
    void *caught;
    unsigned uncaught;
};

__attribute__((noinline)) exception_state &exceptions()
{
    asm volatile("");
    return *reinterpret_cast<exception_state *>(__cxxabiv1::__cxa_get_globals());
}

}  // namespace

__attribute__((noinline)) void set_current_context(task_struct *context)
{
    tarvo_current_context = context;
}

// ---- Who runs.

std::vector<task_struct *> living;
u64 next_deadline_ns = NO_DEADLINE;

void lock_scheduler()
{
    if (!simulated && !try_take(&scheduler_lock) && !spin_for(&scheduler_lock))
        sleep_for(&scheduler_lock, nullptr);
}

// Nobody is woken while the lock is held, or he would only wait for it.
void unlock_scheduler()
{
    if (simulated)
        return;
    void *const word = std::exchange(sleeper_to_wake, nullptr);
    release(&scheduler_lock);
    if (word)
        futex_wake(word);
}

// When several are to be woken, which is rare, all but the last are woken with the lock held.
void wake_after_unlock(void *word)
{
    if (void *const earlier = std::exchange(sleeper_to_wake, word))
        futex_wake(earlier);
}

void make_ready(task_struct *context)
{
    context->state = task_struct::ready;
    context->deadline_ns = NO_DEADLINE;
    context->awaited_lock = nullptr;
    simulated ? simulation::add_ready(context) : workers::add_ready(context);
}

void wake_those_due(u64 now_ns)
{
    if (now_ns < next_deadline_ns)
        return;
    next_deadline_ns = NO_DEADLINE;
    for (task_struct *it : living) {
        if (it->deadline_ns <= now_ns)
            make_ready(it);
        next_deadline_ns = std::min(next_deadline_ns, it->deadline_ns);
    }
}

void block(decltype(task_struct::state) state, u64 deadline_ns)
{
    task_struct *self = current_context();
    self->state = state;
    self->deadline_ns = deadline_ns;
    next_deadline_ns = std::min(next_deadline_ns, deadline_ns);
    switch_to(simulated ? simulation::pick_next() : workers::pick_next());
}

void switch_to(task_struct *next)
{
    task_struct *self = current_context();
    next->state = task_struct::running;
    if (next == self)
        return;

    // A context that begins now has none.
    const exception_state saved = std::exchange(exceptions(), {});
    set_current_context(next);
    fiber_switch(self->stack, next->stack);
    while (inspector) {
        inspection = symbolic_backtrace();
        fiber_switch(self->stack, inspector->stack);
    }
    exceptions() = saved;
}

void exit_to(task_struct *next)
{
    task_struct *self = current_context();
    next->state = task_struct::running;
    set_current_context(next);
    fiber_exit(self->stack, next->stack);
}

// ---- The scheduler and its contexts.

scheduler::scheduler(scheduler_mode mode, u64 seed)
{
    if (current_context())
        panic("a scheduler is running already");

    workers::skipped_ns = clock_offset_ns = 0;
    clock_offset_ns = CLOCK_START_NS - read_clock(CLOCK_MONOTONIC);
    random_numbers.seed(seed);
    simulated = mode == scheduler_mode::simulated;

    // The first context stands outside the machine: nothing that happens to the kernel kills it.
    task_struct *self = create_context("main", context_role::hardware, nullptr);
    set_current_context(self);
    self->started = self->has_run = true;
    fiber_adopt_current(self->stack);
    if (simulated)
        simulation::start(seed);
    else
        workers::start(self);
}

scheduler::~scheduler()
{
    if (living_contexts().size() > 1)
        panic("the scheduler stops while threads are running");

    if (simulated)
        simulation::stop();
    else
        workers::stop();
    living.clear();
    next_deadline_ns = NO_DEADLINE;
    contexts.clear();
    set_current_context(nullptr);
    simulated = false;
}

bool is_simulated()
{
    return simulated;
}

u64 random_below(u64 bound)
{
    std::lock_guard guard(random_lock);
    return random_numbers() % bound;
}

task_struct *create_context(std::string name, context_role role, std::function<void()> body)
{
    const scheduler_guard guard;
    task_struct &context = contexts.emplace_back();
    context.name = std::move(name);
    context.role = role;
    context.body = std::move(body);
    living.push_back(&context);
    return &context;
}

void start_context(task_struct *context)
{
    if (context->started.exchange(true))
        return;

    bool has_stack;
    {
        const scheduler_guard guard;
        has_stack = fiber_create(context->stack, run_context);
        std::erase(living, context);
        living.push_back(context);
        if (has_stack)
            make_ready(context);
    }
    if (!has_stack)
        panic("no memory for the stack of %s", context->name.c_str());
}

std::vector<task_struct *> living_contexts()
{
    const scheduler_guard guard;
    std::vector<task_struct *> found = living;
    std::erase_if(found, [](task_struct *context) { return context->finished.load(); });
    return found;
}

void kill_software_contexts()
{
    const auto victims = [] {
        std::vector<task_struct *> found = living_contexts();
        std::erase_if(found, [self = current_context()](task_struct *it) {
            return it == self || it->role == context_role::hardware;
        });
        return found;
    };

    // A context that has not halted yet may still create another, so the last round must find nobody new.
    victims_may_unwind = false;
    for (int quiet_rounds = 0; quiet_rounds < 2; park_without_dying(clock_ns() + HALT_POLL_NS)) {
        quiet_rounds++;
        for (task_struct *victim : victims()) {
            victim->killed = true;
            if (kthread_cancel(victim) || victim->halted)
                continue;
            quiet_rounds = 0;
            if (simulated)
                simulation::interrupt_wait(victim);
            unpark(victim);
        }
    }

    victims_may_unwind = true;
    for (task_struct *victim : victims())
        unpark(victim);
    for (task_struct *victim : victims())
        await_end(victim);
}

// Empty when it has not run yet, or runs at this moment.
std::string backtrace_of(task_struct *context)
{
    const scheduler_guard guard;
    task_struct *self = current_context();
    if (context == self)
        return symbolic_backtrace();
    if (context->state == task_struct::running || !context->has_run)
        return "";

    inspector = self;
    fiber_switch(self->stack, context->stack);
    inspector = nullptr;
    return std::move(inspection);
}

std::string describe_contexts()
{
    std::string text;
    for (task_struct *context : living_contexts()) {
        const char *reason = context->waits_for;
        text += context->name;
        text += !context->started ? " was never started\n"
                : reason          ? " waits for " + std::string(reason) + "\n"
                                  : " runs\n";
        if (context->started && context->role != context_role::hardware)
            text += backtrace_of(context);
    }
    return text + "main is at\n" + backtrace_of(&contexts.front());
}

thread::thread(std::string name, std::function<void()> body, context_role role)
    : context_(create_context(std::move(name), role, std::move(body)))
{
    start_context(context_);
}

thread::thread(thread &&other) noexcept : context_(std::exchange(other.context_, nullptr)) {}

thread &thread::operator=(thread &&other) noexcept
{
    thread previous(std::move(*this));
    context_ = std::exchange(other.context_, nullptr);
    return *this;
}

thread::~thread()
{
    if (context_)
        await_end(context_);
}

void thread::join()
{
    might_sleep("a thread to end");
    if (context_)
        await_end(context_);
    context_ = nullptr;
    die_if_killed();
}

bool thread::finished() const
{
    return !context_ || context_->finished;
}

// ---- The module's threads.

task_struct *vmklnx_kthread_create(int (*entry)(void *), void *argument, const char *name)
{
    if (injected_failure("vmklnx_kthread_create"))
        return nullptr;
    return create_context(name, context_role::module, [=] { entry(argument); });
}

void wake_up_process(task_struct *thread)
{
    start_context(thread);
}

bool kthread_cancel(task_struct *thread)
{
    if (thread->started.exchange(true))
        return false;
    mark_finished(thread);
    return true;
}

bool kthread_join(task_struct *thread, u64 ticks)
{
    return wait_event_timeout(thread->joiners, ticks, [thread] { return thread->finished.load(); });
}

unsigned num_online_cpus()
{
    // A simulated run must not depend on the machine it runs on.
    return simulated ? 4 : sysconf(_SC_NPROCESSORS_ONLN);
}

// ---- The rules of contexts.

bool in_interrupt()
{
    return current_context()->in_interrupt;
}

bool irqs_disabled()
{
    const task_struct *self = current_context();
    return self->in_interrupt || self->spinlocks_held;
}

interrupt_scope::interrupt_scope()
{
    current_context()->in_interrupt = true;
}

interrupt_scope::~interrupt_scope()
{
    task_struct *self = current_context();
    self->in_interrupt = false;
    if (self->spinlocks_held && !self->killed)
        kernel_fault("%s returned with a spinlock held", self->name.c_str());
}

void might_sleep(const char *reason)
{
    const task_struct *self = current_context();
    if (irqs_disabled() && !self->killed)
        kernel_fault("%s sleeps on %s %s", self->name.c_str(), reason,
                     self->in_interrupt ? "in interrupt context" : "with a spinlock held");
}

// ---- Time and waiting.

void preemption_point()
{
    if (simulated)
        simulation::step();
}

u64 clock_ns()
{
    return read_clock(CLOCK_MONOTONIC);
}

u64 coarse_jiffies()
{
    return read_clock(CLOCK_MONOTONIC_COARSE) / NS_PER_JIFFY;
}

void park(u64 deadline_ns, const char *reason)
{
    task_struct *self = current_context();
    die_if_killed();
    self->waits_for.store(reason, std::memory_order_relaxed);
    park_without_dying(deadline_ns);
    self->waits_for.store(nullptr, std::memory_order_relaxed);
    die_if_killed();
}

void unpark(task_struct *context)
{
    const scheduler_guard guard;
    context->unparked = true;
    if (context->state == task_struct::parked)
        make_ready(context);
}

void step_aside()
{
    if (!simulated && current_context())
        workers::step_aside();
}

idle_time_skipped::idle_time_skipped()
{
    workers::skip_idle_time(true);
}

idle_time_skipped::~idle_time_skipped()
{
    workers::skip_idle_time(false);
}

void sleep_ns(u64 duration_ns)
{
    might_sleep("the clock");
    const u64 deadline = clock_ns() + duration_ns;
    while (clock_ns() < deadline)
        park(deadline, "the clock");
}

void udelay(u64 microseconds)
{
    die_if_killed();
    if (simulated) {
        simulation::delay(microseconds * NS_PER_US);
    } else {
        const u64 deadline = clock_ns() + microseconds * NS_PER_US;
        const timespec duration = as_timespec(microseconds * NS_PER_US);
        if (microseconds > LONGEST_BUSY_DELAY_US || current_context()->takes_long)
            workers::step_aside();
        if (microseconds > LONGEST_BUSY_DELAY_US)
            nanosleep(&duration, nullptr);
        while (clock_ns() < deadline)
            __builtin_ia32_pause();
    }
    die_if_killed();
}

// ---- Locks.

void spin_lock_init(spinlock_t *lock, u32 rank)
{
    *lock = {.rank = rank};
}

u32 highest_rank_held()
{
    return static_cast<u32>(std::bit_width(current_context()->ranks_held >> 1));
}

inline void check_rank(const task_struct *self, const spinlock_t *lock)
{
    if (lock->rank && self->ranks_held >> lock->rank && !self->killed)
        kernel_fault("%s takes a spinlock of rank %u while it holds one of rank %u", self->name.c_str(), lock->rank,
                     highest_rank_held());
}

void spin_lock(spinlock_t *lock)
{
    task_struct *const self = current_context();
    preemption_point();
    die_if_killed();

    // A free one is taken before anything of it is read, so that it comes only once from another processor's cache.
    const bool was_free = !simulated && try_take(&lock->state);
    if (!was_free) {
        if (spin_is_held_by_caller(lock))
            panic("%s takes a spinlock that it holds", self->name.c_str());
        check_rank(self, lock);
        self->waits_for.store("a spinlock", std::memory_order_relaxed);
        const bool taken = simulated ? take_simulated(lock) : take_real(lock, self);
        self->waits_for.store(nullptr, std::memory_order_relaxed);
        if (!taken)
            return die_if_killed();
    }
    if (was_free)
        check_rank(self, lock);
    __atomic_store_n(&lock->owner, self, __ATOMIC_RELAXED);
    self->spinlocks_held++;
    self->ranks_held |= 1u << lock->rank;
}

void spin_unlock(spinlock_t *lock)
{
    task_struct *const self = current_context();
    if (__atomic_load_n(&lock->owner, __ATOMIC_RELAXED) != self) {
        if (!self->killed)
            kernel_fault("%s releases a spinlock that it does not hold", self->name.c_str());
        return;
    }
    self->spinlocks_held--;
    self->ranks_held &= ~(1u << lock->rank);
    __atomic_store_n(&lock->owner, nullptr, __ATOMIC_RELAXED);
    if (!simulated)
        return release(&lock->state);

    if (std::exchange(lock->state, FREE) == CONTENDED)
        simulation::lock_released(lock);
    simulation::step();
}

void leaf_lock::lock()
{
    if (simulated)
        return simulation::forbid_switches();
    if (try_take(&state) || spin_for(&state))
        return;
    workers::step_aside();
    sleep_for(&state, nullptr);
}

void leaf_lock::unlock()
{
    if (simulated)
        simulation::allow_switches();
    else
        release(&state);
}

}  // namespace tarvo
