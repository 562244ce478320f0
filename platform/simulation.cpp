// The simulated scheduler: one context runs at a time, and every choice comes from the seed.
//
// Any call of the kernel may hand the processor to another context, also while a spinlock is held, as a second
// processor could act at that moment. Now and then the caller is held up for longer than a disk takes to answer:
// most races need one side to be unusually slow.
#include <random>
#include <utility>

#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {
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
    std::vector<task_struct *> ready;
    int switches_forbidden = 0;
} sim;

[[noreturn]] void give_up(const char *why)
{
    sim.time_limit_ns = NO_DEADLINE;
    panic("%s (seed %lu, %.3f s)", why, sim.seed, double(sim.now_ns - CLOCK_START_NS) / NS_PER_SECOND);
}

}  // namespace

void set_simulated_time_limit(u64 limit_ns)
{
    sim.time_limit_ns = limit_ns == NO_DEADLINE ? NO_DEADLINE : sim.now_ns + limit_ns;
}

void simulation::start(u64 seed)
{
    sim.seed = seed;
    sim.choices.seed(~seed);
    sim.steps_per_switch = STEPS_PER_SWITCH[sim.choices() % count_of(STEPS_PER_SWITCH)];
    sim.switches_per_stall = SWITCHES_PER_STALL[sim.choices() % count_of(SWITCHES_PER_STALL)];
}

void simulation::stop()
{
    sim = {};
}

void simulation::add_ready(task_struct *context)
{
    sim.ready.push_back(context);
}

task_struct *simulation::pick_next()
{
    if (sim.switches_forbidden)
        panic("%s waits with a leaf lock held", current_context()->name.c_str());

    for (;; sim.now_ns = next_deadline_ns) {
        if (sim.now_ns > sim.time_limit_ns)
            give_up("the simulated run is past its time limit");
        wake_those_due(sim.now_ns);
        if (!sim.ready.empty())
            break;
        if (next_deadline_ns == NO_DEADLINE)
            give_up("deadlock: nobody can ever run again");
    }

    std::swap(sim.ready[sim.choices() % sim.ready.size()], sim.ready.back());
    task_struct *next = sim.ready.back();
    sim.ready.pop_back();
    return next;
}

u64 simulation::now_ns()
{
    return sim.now_ns;
}

void simulation::pass_time()
{
    sim.now_ns += STEP_NS;
}

void simulation::step()
{
    pass_time();

    // A context that has finished must get off its stack before anybody takes it for gone.
    task_struct *self = current_context();
    if (sim.switches_forbidden || self->killed || self->finished || sim.steps_until_switch-- > 0)
        return;

    sim.steps_until_switch = sim.choices() % (2 * sim.steps_per_switch);
    if (sim.choices() % sim.switches_per_stall == 0)
        return delay(sim.choices() % LONGEST_STALL_NS);
    make_ready(self);
    switch_to(pick_next());
}

void simulation::delay(u64 duration_ns)
{
    block(task_struct::delayed, sim.now_ns + duration_ns + STEP_NS);
}

void simulation::wait_for_lock(const spinlock_t *lock)
{
    current_context()->awaited_lock = lock;
    block(task_struct::delayed, NO_DEADLINE);
}

void simulation::lock_released(const spinlock_t *lock)
{
    for (task_struct *it : living) {
        if (it->awaited_lock == lock)
            make_ready(it);
    }
}

void simulation::interrupt_wait(task_struct *context)
{
    if (context->state == task_struct::delayed)
        make_ready(context);
}

void simulation::forbid_switches()
{
    sim.switches_forbidden++;
}

void simulation::allow_switches()
{
    sim.switches_forbidden--;
}

}  // namespace tarvo
