// The simulated scheduler: one context runs at a time, and every choice comes from the seed.
//
// Any call of the kernel may hand the processor to another context, also while a spinlock is held, as a second
// processor could act at that moment. Now and then the caller is held up for longer than a disk takes to answer:
// most races need one side to be unusually slow.
#include <algorithm>
#include <deque>
#include <random>
#include <utility>

#include "platform/fiber.h"
#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {

struct fiber {
    enum { runnable, parked, delayed, ended } state = runnable;
    task_struct *context = nullptr;
    fiber_stack stack;
    bool has_run = false;
    bool token = false;
    u64 deadline_ns = NO_DEADLINE;
    const spinlock_t *awaited_lock = nullptr;
};

namespace {

constexpr u64 STEP_NS = 50;
constexpr u64 LONGEST_STALL_NS = 400 * NS_PER_US;
constexpr u64 DEFAULT_TIME_LIMIT_NS = 3600 * NS_PER_SECOND;

// A seed picks one of each: some faults show in a restless run and some only in a calm one.
constexpr u32 STEPS_PER_SWITCH[] = {3, 10, 40, 200};
constexpr u32 SWITCHES_PER_STALL[] = {16, 64, 1024};

struct simulation_state {
    u64 seed = 0;
    std::mt19937_64 choices;
    u32 steps_per_switch = 1;
    u32 switches_per_stall = 1;
    u64 steps_until_switch = 0;

    u64 now_ns = CLOCK_START_NS;
    u64 time_limit_ns = CLOCK_START_NS + DEFAULT_TIME_LIMIT_NS;
    u64 next_deadline_ns = NO_DEADLINE;  // no deadline is earlier

    std::deque<fiber> all;
    std::vector<fiber *> living;
    std::vector<fiber *> waiting_to_run;
    fiber *running = nullptr;
    int switches_forbidden = 0;

    // While this is set, a fiber that is switched to only tells where it stands and switches back.
    fiber *inspector = nullptr;
    std::string report;
} sim;

void make_runnable(fiber *it)
{
    it->state = fiber::runnable;
    it->deadline_ns = NO_DEADLINE;
    it->awaited_lock = nullptr;
    sim.waiting_to_run.push_back(it);
}

[[noreturn]] void give_up(const char *why)
{
    sim.time_limit_ns = NO_DEADLINE;
    panic("%s (seed %lu, %.3f s)", why, sim.seed, double(sim.now_ns - CLOCK_START_NS) / NS_PER_SECOND);
}

void wake_those_due()
{
    if (sim.now_ns > sim.time_limit_ns)
        give_up("the simulated run is past its time limit");
    if (sim.now_ns < sim.next_deadline_ns)
        return;

    sim.next_deadline_ns = NO_DEADLINE;
    for (fiber *it : sim.living) {
        if (it->deadline_ns <= sim.now_ns)
            make_runnable(it);
        sim.next_deadline_ns = std::min(sim.next_deadline_ns, it->deadline_ns);
    }
}

fiber *pick_next()
{
    wake_those_due();
    while (sim.waiting_to_run.empty()) {
        if (sim.next_deadline_ns == NO_DEADLINE)
            give_up("deadlock: nobody can ever run again");
        sim.now_ns = sim.next_deadline_ns;
        wake_those_due();
    }

    std::swap(sim.waiting_to_run[sim.choices() % sim.waiting_to_run.size()], sim.waiting_to_run.back());
    fiber *next = sim.waiting_to_run.back();
    sim.waiting_to_run.pop_back();
    return next;
}

fiber_stack &hand_over_to(fiber *next)
{
    sim.running = next;
    next->has_run = true;
    set_current_context(next->context);
    return next->stack;
}

void run_another()
{
    if (sim.switches_forbidden)
        panic("%s waits with a leaf lock held", sim.running->context->name.c_str());

    fiber *self = sim.running;
    fiber *next = pick_next();
    if (next == self)
        return;

    fiber_switch(self->stack, hand_over_to(next));
    while (sim.inspector) {
        sim.report = symbolic_backtrace();
        fiber_switch(self->stack, sim.inspector->stack);
    }
}

void block(decltype(fiber::state) state, u64 deadline_ns)
{
    sim.running->state = state;
    sim.running->deadline_ns = deadline_ns;
    sim.next_deadline_ns = std::min(sim.next_deadline_ns, deadline_ns);
    run_another();
}

void fiber_main()
{
    fiber *self = sim.running;
    run_context(self->context);
    self->state = fiber::ended;
    std::erase(sim.living, self);
    fiber_exit(self->stack, hand_over_to(pick_next()));
}

fiber *add_fiber(task_struct *context)
{
    fiber *added = &sim.all.emplace_back();
    added->context = context;
    context->simulated = added;
    sim.living.push_back(added);
    return added;
}

}  // namespace

void set_simulated_time_limit(u64 limit_ns)
{
    sim.time_limit_ns = limit_ns == NO_DEADLINE ? NO_DEADLINE : sim.now_ns + limit_ns;
}

void simulation::start(task_struct *first, u64 seed)
{
    sim.seed = seed;
    sim.choices.seed(~seed);
    sim.steps_per_switch = STEPS_PER_SWITCH[sim.choices() % count_of(STEPS_PER_SWITCH)];
    sim.switches_per_stall = SWITCHES_PER_STALL[sim.choices() % count_of(SWITCHES_PER_STALL)];
    fiber_adopt_current(hand_over_to(add_fiber(first)));
}

void simulation::stop()
{
    sim = {};
}

void simulation::start_context(task_struct *context)
{
    fiber *added = add_fiber(context);
    fiber_create(added->stack, fiber_main);
    make_runnable(added);
}

u64 simulation::now_ns()
{
    return sim.now_ns;
}

void simulation::step()
{
    sim.now_ns += STEP_NS;

    // A context that has finished must get off its stack before anybody takes it for gone.
    const task_struct *context = sim.running->context;
    if (sim.switches_forbidden || context->killed || context->finished || sim.steps_until_switch-- > 0)
        return;

    sim.steps_until_switch = sim.choices() % (2 * sim.steps_per_switch);
    if (sim.choices() % sim.switches_per_stall == 0)
        return delay(sim.choices() % LONGEST_STALL_NS);
    make_runnable(sim.running);
    run_another();
}

void simulation::park(u64 deadline_ns)
{
    sim.now_ns += STEP_NS;
    if (!sim.running->token)
        block(fiber::parked, deadline_ns);
    sim.running->token = false;
}

void simulation::unpark(task_struct *context)
{
    fiber *it = context->simulated;
    if (!it)
        return;
    it->token = true;
    if (it->state == fiber::parked)
        make_runnable(it);
}

void simulation::delay(u64 duration_ns)
{
    block(fiber::delayed, sim.now_ns + duration_ns + STEP_NS);
}

void simulation::wait_for_lock(const spinlock_t *lock)
{
    sim.running->awaited_lock = lock;
    block(fiber::delayed, NO_DEADLINE);
}

void simulation::lock_released(const spinlock_t *lock)
{
    for (fiber *it : sim.living) {
        if (it->awaited_lock == lock)
            make_runnable(it);
    }
}

void simulation::interrupt_wait(task_struct *context)
{
    if (context->simulated && context->simulated->state == fiber::delayed)
        make_runnable(context->simulated);
}

void simulation::forbid_switches()
{
    sim.switches_forbidden++;
}

void simulation::allow_switches()
{
    sim.switches_forbidden--;
}

std::string simulation::backtrace_of(task_struct *context)
{
    fiber *it = context->simulated;
    if (it == sim.running)
        return symbolic_backtrace();
    if (!it || !it->has_run)
        return "";

    sim.inspector = sim.running;
    fiber_switch(sim.inspector->stack, it->stack);
    sim.inspector = nullptr;
    return std::move(sim.report);
}

}  // namespace tarvo
