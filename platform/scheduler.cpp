#include "platform/scheduler.h"

#include <bit>
#include <cstring>
#include <ctime>
#include <deque>
#include <mutex>
#include <random>
#include <unistd.h>
#include <utility>

#include "platform/internal.h"
#include "platform/kthread.h"
#include "platform/log.h"

namespace tarvo {
namespace {

// Thrown out of a wait to end a killed context. It passes through the module's frames without running anything there.
struct context_killed {};

// How often a thread that is stuck on a spinlock looks whether it has been killed.
constexpr u64 KILL_POLL_NS = 20 * NS_PER_MS;
constexpr u64 HALT_POLL_NS = 100 * NS_PER_US;
constexpr int SPINS_BEFORE_SLEEPING = 400;
constexpr u64 LONGEST_BATCH_NS = 100 * NS_PER_US;
constexpr u64 LONGEST_BUSY_DELAY_US = 20;

enum lock_state : u32 { FREE, TAKEN, CONTENDED };

bool simulated;
u64 host_clock_at_start_ns;

leaf_lock contexts_lock;
std::deque<task_struct> contexts;
std::vector<task_struct *> unreaped;
std::atomic<bool> victims_may_unwind;

leaf_lock random_lock;
std::mt19937_64 random_numbers;

__attribute__((tls_model("initial-exec"))) thread_local task_struct *current;

u64 host_clock_ns()
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * NS_PER_SECOND + now.tv_nsec;
}

bool try_take(u32 *state)
{
    u32 expected = FREE;
    return __atomic_compare_exchange_n(state, &expected, TAKEN, false, __ATOMIC_ACQUIRE, __ATOMIC_RELAXED);
}

// A holder can lose its processor here, as it could not in a kernel, so a waiter spins only briefly and then sleeps.
// False when the waiter was told to give up.
bool take_contended(u32 *state, const std::atomic<bool> *give_up)
{
    for (int spin = 0; spin < SPINS_BEFORE_SLEEPING; spin++) {
        __builtin_ia32_pause();
        if (__atomic_load_n(state, __ATOMIC_RELAXED) == FREE && try_take(state))
            return true;
    }
    while (__atomic_exchange_n(state, CONTENDED, __ATOMIC_ACQUIRE) != FREE) {
        if (give_up && *give_up)
            return false;
        parking::pay_owed_wakes(current);
        futex_wait(state, CONTENDED, give_up ? KILL_POLL_NS : NO_DEADLINE);
    }
    return true;
}

void release(u32 *state)
{
    if (__atomic_exchange_n(state, FREE, __ATOMIC_RELEASE) == CONTENDED)
        futex_wake(state);
}

bool take_simulated(spinlock_t *lock)
{
    while (lock->state != FREE) {
        if (current->killed)
            return false;
        lock->state = CONTENDED;
        simulation::wait_for_lock(lock);
    }
    lock->state = TAKEN;
    return true;
}

void park_without_dying(u64 deadline_ns)
{
    if (simulated)
        return simulation::park(deadline_ns);
    parking::park(current, deadline_ns);
}

// A killed context goes on until it notices, and may meanwhile use what lies on another's stack. So none unwinds before
// all have halted.
void halt_until_all_have()
{
    parking::abandon_borrowed_work(current);
    current->halted = true;
    while (!victims_may_unwind)
        park_without_dying(NO_DEADLINE);
}

void die_if_killed()
{
    if (current->killed.load(std::memory_order_relaxed) && !current->unwinding) {
        halt_until_all_have();
        current->unwinding = true;
        throw context_killed{};
    }
}

// Even a killed context may wait for another to end, for that one has been killed too.
void await_end(task_struct *context)
{
    waiter place(context->joiners);
    current->waits_for = "a thread to end";
    while (!context->finished) {
        if (current->killed && !current->halted)
            halt_until_all_have();
        else
            park_without_dying(NO_DEADLINE);
    }
    current->waits_for = nullptr;
}

void *thread_entry(void *argument)
{
    current = static_cast<task_struct *>(argument);
    pthread_setname_np(pthread_self(), current->name.substr(0, 15).c_str());
    run_context(current);
    return nullptr;
}

// Needs contexts_lock held.
void reap_finished_threads()
{
    std::erase_if(unreaped, [](task_struct *context) {
        if (!context->finished)
            return false;
        if (context->joinable)
            pthread_join(context->thread, nullptr);
        return true;
    });
}

void mark_finished(task_struct *context)
{
    context->finished = true;
    wake_up(&context->joiners);
}

}  // namespace

// ---- The scheduler and its contexts.

scheduler::scheduler(scheduler_mode mode, u64 seed)
{
    if (current)
        panic("a scheduler is running already");

    host_clock_at_start_ns = host_clock_ns();
    parking::skipped_ns = 0;
    random_numbers.seed(seed);

    // The first context stands outside the machine: nothing that happens to the kernel kills it.
    current = create_context("main", context_role::hardware, nullptr);
    current->started = true;
    simulated = mode == scheduler_mode::simulated;
    if (simulated)
        simulation::start(current, seed);
}

scheduler::~scheduler()
{
    if (living_contexts().size() > 1)
        panic("the scheduler stops while threads are running");

    reap_finished_threads();
    if (simulated)
        simulation::stop();
    unreaped.clear();
    contexts.clear();
    current = nullptr;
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
    std::lock_guard guard(contexts_lock);
    reap_finished_threads();

    task_struct &context = contexts.emplace_back();
    context.name = std::move(name);
    context.role = role;
    context.body = std::move(body);
    unreaped.push_back(&context);
    return &context;
}

void start_context(task_struct *context)
{
    if (context->started.exchange(true))
        return;
    if (simulated)
        return simulation::start_context(context);

    std::lock_guard guard(contexts_lock);
    if (const int error = pthread_create(&context->thread, nullptr, thread_entry, context))
        panic("no thread for %s: %s", context->name.c_str(), strerror(error));
    context->joinable = true;
}

void run_context(task_struct *context)
{
    try {
        die_if_killed();
        context->body();
        if (context->spinlocks_held)
            kernel_fault("%s ended with a spinlock held", context->name.c_str());
    } catch (const context_killed &) {
    }
    context->body = nullptr;
    context->spinlocks_held = 0;
    mark_finished(context);
}

void set_current_context(task_struct *context)
{
    current = context;
}

task_struct *current_context()
{
    return current;
}

std::vector<task_struct *> living_contexts()
{
    std::lock_guard guard(contexts_lock);
    std::vector<task_struct *> living = unreaped;
    std::erase_if(living, [](task_struct *context) { return context->finished.load(); });
    return living;
}

void kill_software_contexts()
{
    const auto victims = [] {
        std::vector<task_struct *> found = living_contexts();
        std::erase_if(found, [](task_struct *it) { return it == current || it->role == context_role::hardware; });
        return found;
    };

    // One that has not halted yet may still create another, so the last round must find nobody new.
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

std::string describe_contexts()
{
    std::string text;
    for (task_struct *context : living_contexts()) {
        const char *reason = context->waits_for;
        text += context->name;
        text += !context->started ? " was never started\n"
                : reason          ? " waits for " + std::string(reason) + "\n"
                                  : " runs\n";
        if (simulated && context->started && context->role != context_role::hardware)
            text += simulation::backtrace_of(context);
    }
    return simulated ? text + "main is at\n" + simulation::backtrace_of(&contexts.front()) : text;
}

thread::thread(std::string name, std::function<void()> body, kind what)
    : context_(create_context(std::move(name), what == hardware ? context_role::hardware : context_role::software,
                              std::move(body)))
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
    return current->in_interrupt;
}

bool irqs_disabled()
{
    return current->in_interrupt || current->spinlocks_held;
}

interrupt_scope::interrupt_scope()
{
    current->in_interrupt = true;
}

interrupt_scope::~interrupt_scope()
{
    current->in_interrupt = false;
    if (!current->wake_batches)
        parking::pay_owed_wakes(current);
    if (current->spinlocks_held && !current->killed)
        kernel_fault("%s returned with a spinlock held", current->name.c_str());
}

void might_sleep(const char *reason)
{
    if (irqs_disabled() && !current->killed)
        kernel_fault("%s sleeps on %s %s", current->name.c_str(), reason,
                     current->in_interrupt ? "in interrupt context" : "with a spinlock held");
}

// ---- Time and waiting.

void preemption_point()
{
    if (simulated)
        simulation::step();
}

u64 clock_ns()
{
    if (!simulated)
        return host_clock_ns() - host_clock_at_start_ns + CLOCK_START_NS + parking::skipped_ns;
    simulation::step();
    return simulation::now_ns();
}

void park(u64 deadline_ns, const char *reason)
{
    die_if_killed();
    current->waits_for.store(reason, std::memory_order_relaxed);
    park_without_dying(deadline_ns);
    current->waits_for.store(nullptr, std::memory_order_relaxed);
    die_if_killed();
}

void unpark(task_struct *context)
{
    if (simulated)
        return simulation::unpark(context);
    parking::unpark(current, context);
}

void park_and_lend(const std::function<bool()> &quick_work, const char *reason)
{
    current->quick_work = &quick_work;
    park(NO_DEADLINE, reason);
    current->quick_work = nullptr;
}

wake_batch::wake_batch()
{
    current->wake_batches++;
}

wake_batch::~wake_batch() noexcept(false)
{
    if (current->wake_batches == 1 && !irqs_disabled())
        flush();
    current->wake_batches--;
}

void wake_batch::flush()
{
    if (irqs_disabled() || current->killed)
        parking::pay_owed_wakes(current);
    else
        parking::run_borrowed_work(current);
}

void wake_batch::flush_when_old()
{
    if (clock_ns() - flushed_ns_ <= LONGEST_BATCH_NS)
        return;
    flush();
    flushed_ns_ = clock_ns();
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
        parking::pay_owed_wakes(current);
        const u64 deadline = clock_ns() + microseconds * NS_PER_US;
        const timespec duration = as_timespec(microseconds * NS_PER_US);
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
    return static_cast<u32>(std::bit_width(current->ranks_held >> 1));
}

void check_rank(const task_struct *self, const spinlock_t *lock)
{
    if (lock->rank && self->ranks_held >> lock->rank && !self->killed)
        kernel_fault("%s takes a spinlock of rank %u while it holds one of rank %u", self->name.c_str(), lock->rank,
                     highest_rank_held());
}

void spin_lock(spinlock_t *lock)
{
    task_struct *const self = current;
    preemption_point();
    die_if_killed();

    // A free one is taken before anything of it is read, so that it comes only once from another processor's cache.
    const bool was_free = !simulated && try_take(&lock->state);
    if (!was_free) {
        if (spin_is_held_by_caller(lock))
            panic("%s takes a spinlock that it holds", self->name.c_str());
        check_rank(self, lock);
        self->waits_for.store("a spinlock", std::memory_order_relaxed);
        const bool taken = simulated ? take_simulated(lock) : take_contended(&lock->state, &self->killed);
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
    if (!spin_is_held_by_caller(lock)) {
        if (!current->killed)
            kernel_fault("%s releases a spinlock that it does not hold", current->name.c_str());
        return;
    }
    current->spinlocks_held--;
    current->ranks_held &= ~(1u << lock->rank);
    __atomic_store_n(&lock->owner, nullptr, __ATOMIC_RELAXED);
    if (!simulated) {
        release(&lock->state);
        if (!irqs_disabled() && !current->wake_batches)
            parking::pay_owed_wakes(current);
        return;
    }

    if (std::exchange(lock->state, FREE) == CONTENDED)
        simulation::lock_released(lock);
    simulation::step();
}

void leaf_lock::lock()
{
    if (simulated)
        simulation::forbid_switches();
    else if (!try_take(&state))
        take_contended(&state, nullptr);
}

void leaf_lock::unlock()
{
    if (simulated)
        simulation::allow_switches();
    else
        release(&state);
}

}  // namespace tarvo
