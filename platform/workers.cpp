// Real mode: a few threads, the workers, run the contexts on the machine's clock.
//
// One worker at a time is the server. It sees to the deadlines and runs whoever is ready, in turn: so a small command
// wakes no thread, and what it touches stays in one processor's cache. A turn that takes long is run aside, by another
// worker. Contexts say so beforehand where they may wait for the system (step_aside), the last turn tells it of the
// next, and a watchman finds another server when one is held up all the same.
//
// The context that started the scheduler runs only on the thread that it came with, which is the first worker's: much
// that belongs to a thread can be in use there. While it sleeps that worker is the server, so that it needs no waking.
#include <algorithm>
#include <deque>
#include <linux/futex.h>
#include <pthread.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

#include "platform/internal.h"
#include "platform/log.h"

namespace tarvo {

timespec as_timespec(u64 ns)
{
    return {static_cast<time_t>(ns / NS_PER_SECOND), static_cast<long>(ns % NS_PER_SECOND)};
}

void futex_wait(void *word, u32 expected, u64 limit_ns)
{
    const timespec limit = as_timespec(limit_ns);
    syscall(SYS_futex, word, FUTEX_WAIT_PRIVATE, expected, limit_ns == NO_DEADLINE ? nullptr : &limit);
}

void futex_wake(void *word)
{
    syscall(SYS_futex, word, FUTEX_WAKE_PRIVATE, 1);
}

enum bell_state : u32 { RUNG, WATCHED, ASLEEP };

struct worker {
    task_struct idle;  // what it runs when there is nothing to do
    task_struct *running = &idle;
    task_struct *given = nullptr;  // what it is to run next
    std::atomic<u32> bell{RUNG};
    u64 sleeps_until_ns = 0;
    bool last_wait_was_short = false;
    u64 turn_began = 0;  // by the processor's counter
    pthread_t thread{};

    bool is_idle() const { return running == &idle && !given; }
};

namespace workers {

std::atomic<u64> skipped_ns;

namespace {

// In steps of the processor's counter, of which there are two to four in a nanosecond.
constexpr u64 LONG_TURN = 400'000;
constexpr u64 LOOK_AT_CLOCK = 50'000;

// For so long a worker whose last wait was short watches its bell, before it sleeps.
constexpr u64 WATCH_NS = 50 * NS_PER_US;
constexpr u64 SHORT_WAIT_NS = 2 * WATCH_NS;

// A server that is still in the same turn at the watchman's next look is held up.
constexpr u64 ROUND_NS = 2 * NS_PER_MS;

std::deque<worker> all;
std::deque<task_struct *> ready;
task_struct *first_context;
worker *server;
u64 looked_at_clock;
int skips_of_idle_time;  // that are wanted
bool stopping;

pthread_t watchman;
std::atomic<u32> watchman_bell;
bool watchman_rests;

void ring(worker &it)
{
    if (it.bell.exchange(RUNG) == ASLEEP)
        wake_after_unlock(&it.bell);
}

void ring_watchman()
{
    watchman_rests = false;
    watchman_bell++;
    futex_wake(&watchman_bell);
}

void *run_worker(void *itself);

worker &free_worker(worker *preferred)
{
    const auto is_free = [](const worker &it) { return it.is_idle() && &it != server && &it != &all.front(); };
    if (preferred && is_free(*preferred))
        return *preferred;
    if (const auto found = std::ranges::find_if(all, is_free); found != all.end())
        return *found;

    worker &added = all.emplace_back();
    added.idle.on = &added;
    if (pthread_create(&added.thread, nullptr, run_worker, &added)) {
        unlock_scheduler();
        panic("no thread for another worker");
    }
    return added;
}

void give(worker &to, task_struct *context)
{
    to.given = context;
    ring(to);
}

void give_aside(task_struct *context)
{
    context->aside = &free_worker(context->aside);
    give(*context->aside, context);
}

void find_other_server()
{
    server = all.front().is_idle() ? &all.front() : &free_worker(nullptr);
    if (server != &all.front() && std::erase(ready, first_context))
        all.front().given = first_context;
    ring(*server);
}

// Everybody sleeps: the next deadline is now. The server has told the system a time that this has made too long.
void skip_to_next_deadline()
{
    const u64 now_ns = clock_ns();
    skipped_ns += std::max(next_deadline_ns, now_ns) - now_ns;
    wake_those_due(next_deadline_ns);
    ring(*server);
}

void sleep_until_rung(worker &self)
{
    const u64 now_ns = clock_ns();
    const u64 deadline_ns = &self == server ? next_deadline_ns : NO_DEADLINE;
    self.sleeps_until_ns = deadline_ns;
    self.bell = WATCHED;
    unlock_scheduler();

    const u64 watch_until_ns = std::min(now_ns + (self.last_wait_was_short ? WATCH_NS : 0), deadline_ns);
    u64 later_ns = now_ns;
    for (; self.bell == WATCHED && later_ns < watch_until_ns; later_ns = clock_ns())
        __builtin_ia32_pause();
    u32 watched = WATCHED;
    if (later_ns < deadline_ns && self.bell.compare_exchange_strong(watched, ASLEEP))
        futex_wait(&self.bell, ASLEEP, deadline_ns == NO_DEADLINE ? NO_DEADLINE : deadline_ns - later_ns);
    self.last_wait_was_short = clock_ns() - now_ns < SHORT_WAIT_NS;

    lock_scheduler();
    self.sleeps_until_ns = looked_at_clock = 0;
}

void work(worker &self)
{
    for (;;) {
        switch_to(pick_next());  // returns when there is nothing to do
        if (stopping)
            return;
        if (skips_of_idle_time && next_deadline_ns != NO_DEADLINE && ready.empty() &&
            std::ranges::all_of(all, &worker::is_idle))
            skip_to_next_deadline();
        else
            sleep_until_rung(self);
    }
}

void *run_worker(void *itself)
{
    worker &self = *static_cast<worker *>(itself);
    pthread_setname_np(pthread_self(), "worker");
    fiber_adopt_current(self.idle.stack);
    set_current_context(&self.idle);
    lock_scheduler();
    work(self);
    unlock_scheduler();
    return nullptr;
}

void run_first_worker()
{
    work(all.front());
    exit_to(first_context);
}

void *keep_watch(void *)
{
    u64 last_turn = 0;
    lock_scheduler();
    while (!stopping) {
        const bool held_up = !server->is_idle() && server->turn_began == last_turn;
        if (held_up && (!ready.empty() || next_deadline_ns <= clock_ns())) {
            server->running->takes_long = true;
            find_other_server();
        }
        last_turn = server->turn_began;
        watchman_rests = server->is_idle();

        const u32 seen = watchman_bell;
        const u64 limit_ns = watchman_rests ? NO_DEADLINE : ROUND_NS;
        unlock_scheduler();
        futex_wait(&watchman_bell, seen, limit_ns);
        lock_scheduler();
    }
    unlock_scheduler();
    return nullptr;
}

}  // namespace

void start(task_struct *first)
{
    first_context = first;
    prctl(PR_SET_TIMERSLACK, 1);  // for all threads from here on: who waits for a lock takes short naps
    server = first->on = &all.emplace_back();
    server->idle.on = server;
    server->running = first;
    if (!fiber_create(server->idle.stack, run_first_worker) || pthread_create(&watchman, nullptr, keep_watch, nullptr))
        panic("no memory for the first worker");
}

void stop()
{
    lock_scheduler();
    stopping = true;
    ring_watchman();
    for (worker &it : all)
        ring(it);
    unlock_scheduler();
    pthread_join(watchman, nullptr);
    for (worker &it : all) {
        if (&it != &all.front())
            pthread_join(it.thread, nullptr);
    }

    lock_scheduler();
    switch_to(&all.front().idle);
    unlock_scheduler();
    all.clear();
    stopping = false;
}

void add_ready(task_struct *context)
{
    const worker *here = current_context()->on;
    if (context == first_context && server != &all.front()) {
        if (all.front().is_idle())
            server = &all.front();
        return give(all.front(), context);
    }
    if (context != first_context && context->takes_long)
        return give_aside(context);

    ready.push_back(context);
    if (server != here)
        ring(*server);
}

task_struct *pick_next()
{
    task_struct *last = current_context();
    worker &self = *last->on;
    const u64 now = __builtin_ia32_rdtsc();
    last->takes_long = now - self.turn_began > LONG_TURN;
    self.turn_began = now;

    // wake_those_due() can give this worker itself something to run, and can make another the server.
    if (&self == server && now - looked_at_clock > LOOK_AT_CLOCK) {
        looked_at_clock = now;
        wake_those_due(clock_ns());
    }
    task_struct *next = std::exchange(self.given, nullptr);
    if (!next && &self == server && !ready.empty()) {
        next = ready.front();
        ready.pop_front();
    }
    if (next && watchman_rests)
        ring_watchman();
    if (&self != server && next_deadline_ns < server->sleeps_until_ns)
        ring(*server);
    next = next ?: &self.idle;
    next->on = &self;
    self.running = next;
    return next;
}

void step_aside()
{
    task_struct *self = current_context();
    lock_scheduler();
    if (self == first_context) {
        if (self->on == server)
            find_other_server();
    } else if (self->on == server || self->on == &all.front()) {
        give_aside(self);
        self->state = task_struct::ready;
        switch_to(pick_next());
    }
    unlock_scheduler();
}

void skip_idle_time(bool on)
{
    lock_scheduler();
    skips_of_idle_time += on ? 1 : -1;
    unlock_scheduler();
}

}  // namespace workers
}  // namespace tarvo
