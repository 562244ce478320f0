// How threads sleep and wake each other in real mode.
//
// Waking a thread costs several times what a small command does, so it is avoided in three ways:
// - A wake is owed, not made, while the waker has interrupts off or a wake_batch open.
// - A sleeper may lend its work, and the waker then does it without waking anybody.
// - A context whose last wait was short watches its token for a moment before its thread sleeps.
//
// A context's `token` says where it stands. It takes itself from AWAKE to ASLEEP or LENDING, and back from anything
// but the three borrowed states; only the borrower leaves those. So lent work never runs beside its owner. One that
// watches counts as asleep: it is reached without a call to the system, and its work can still be borrowed.
#include <algorithm>
#include <linux/futex.h>
#include <mutex>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>

#include "platform/internal.h"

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

namespace parking {

std::atomic<u64> skipped_ns;

namespace {

enum token_state : u32 {
    AWAKE,
    UNPARKED,  // its next park, or the one it is in, ends at once
    ASLEEP,
    LENDING,         // asleep, and its quick work is to be had
    BORROWED,        // asleep, and another context has taken that work on
    BORROWED_AGAIN,  // the same, and it has been unparked since the work began
    WANTED_BACK,     // the same, and its thread has woken and waits for the borrower
};

// A wait that included a sleep and a wake counts as short up to here: without them a watch would have been enough.
constexpr u64 SHORT_WAIT_NS = 40 * NS_PER_US;
constexpr u64 LONGEST_WATCH_NS = 20 * NS_PER_US;

// See idle_time_skipped. While time may be skipped, contexts go to sleep under the lock.
std::atomic<bool> skipping_idle_time;
leaf_lock skip_lock;

bool is_asleep(u32 token)
{
    return token == ASLEEP || token == LENDING;
}

bool is_borrowed(u32 token)
{
    return token == BORROWED || token == BORROWED_AGAIN || token == WANTED_BACK;
}

// For one that has just been unparked. It stops watching before it looks at its token for the last time.
void wake_thread(task_struct *sleeper)
{
    if (!sleeper->watching)
        futex_wake(&sleeper->token);
}

void give_back(task_struct *lender)
{
    lender->token = UNPARKED;
    wake_thread(lender);
}

u32 unparked(u32 token)
{
    if (is_borrowed(token))
        return token == BORROWED ? BORROWED_AGAIN : token;
    return UNPARKED;
}

void unpark_at_once(task_struct *sleeper)
{
    u32 was = sleeper->token;
    while (!sleeper->token.compare_exchange_weak(was, unparked(was))) {
    }
    if (is_asleep(was))
        wake_thread(sleeper);
}

void wake_owed_threads(task_struct *self)
{
    for (task_struct *sleeper : self->parking.owed_wakes)
        unpark_at_once(sleeper);
    self->parking.owed_wakes.clear();
}

// True when the lender can sleep on.
bool do_work_of(task_struct *lender)
{
    for (;;) {
        if (!(*lender->quick_work)())
            return false;
        u32 token = BORROWED;
        if (lender->token.compare_exchange_strong(token, LENDING))
            return true;
        if (token == WANTED_BACK || !lender->token.compare_exchange_strong(token, BORROWED))
            return false;
    }
}

void watch_token(task_struct *self, u64 until_ns)
{
    self->watching = true;
    while (self->token.load(std::memory_order_relaxed) != UNPARKED && clock_ns() < until_ns)
        __builtin_ia32_pause();
    self->watching = false;
}

void wake_sleepers_due_by(u64 time_ns)
{
    for (task_struct *context : living_contexts()) {
        u32 asleep = ASLEEP;
        if (context->deadline_ns.load(std::memory_order_relaxed) <= time_ns &&
            context->token.compare_exchange_strong(asleep, UNPARKED))
            futex_wake(&context->token);
    }
}

// Needs skip_lock held: nobody falls asleep meanwhile, so one who is seen asleep has not just woken another.
void skip_to_next_deadline()
{
    u64 next_ns = NO_DEADLINE;
    for (const task_struct *context : living_contexts()) {
        if (!context->started)
            continue;
        if (!is_asleep(context->token))
            return;
        next_ns = std::min(next_ns, context->deadline_ns.load(std::memory_order_relaxed));
    }

    const u64 now_ns = clock_ns();
    if (next_ns == NO_DEADLINE)
        return;
    skipped_ns += next_ns - std::min(next_ns, now_ns);
    wake_sleepers_due_by(std::max(next_ns, now_ns));
}

// False when it has been unparked first.
bool fall_asleep(task_struct *self, u32 sleeping, u64 deadline_ns)
{
    u32 expected = AWAKE;
    self->deadline_ns.store(deadline_ns, std::memory_order_relaxed);
    if (!skipping_idle_time.load(std::memory_order_relaxed))
        return self->token.compare_exchange_strong(expected, sleeping);

    std::lock_guard guard(skip_lock);
    const bool asleep = self->token.compare_exchange_strong(expected, sleeping);
    if (asleep && skipping_idle_time)
        skip_to_next_deadline();
    return asleep;
}

void become_awake(task_struct *self)
{
    for (u32 token = self->token;; token = self->token) {
        const bool borrowed = is_borrowed(token);
        if (!self->token.compare_exchange_strong(token, borrowed ? WANTED_BACK : AWAKE))
            continue;
        if (!borrowed)
            return;
        futex_wait(&self->token, WANTED_BACK, NO_DEADLINE);
    }
}

}  // namespace

void park(task_struct *self, u64 deadline_ns)
{
    pay_owed_wakes(self);
    const u64 start_ns = clock_ns();
    if (fall_asleep(self, self->quick_work && !self->killed ? LENDING : ASLEEP, deadline_ns)) {
        if (self->parking.last_wait_was_short)
            watch_token(self, std::min(start_ns + LONGEST_WATCH_NS, deadline_ns));

        // Whoever has borrowed the work has not woken the thread, so it sleeps in that state too.
        const u32 token = self->token;
        const u64 now_ns = clock_ns();
        if (token != UNPARKED && now_ns < deadline_ns)
            futex_wait(&self->token, token, deadline_ns == NO_DEADLINE ? NO_DEADLINE : deadline_ns - now_ns);
        self->parking.last_wait_was_short = clock_ns() - start_ns < SHORT_WAIT_NS;
    }
    become_awake(self);
}

void unpark(task_struct *self, task_struct *sleeper)
{
    // Borrowed work may lock up or be killed half done, which only the module's own threads can afford.
    const bool alive = !self->killed;
    const bool may_borrow = alive && self->wake_batches && self->role == context_role::module;
    u32 token = sleeper->token;
    if (token == LENDING && may_borrow && sleeper->token.compare_exchange_strong(token, BORROWED))
        return self->parking.borrowed.push_back(sleeper);

    if (!alive || !is_asleep(token) || !(irqs_disabled() || self->wake_batches))
        return unpark_at_once(sleeper);

    // One that watches waits for the end of the batch too. Otherwise each command's records and locks would go back and
    // forth between two processors.
    std::vector<task_struct *> &owed = self->parking.owed_wakes;
    if (std::ranges::find(owed, sleeper) == owed.end())
        owed.push_back(sleeper);
}

void pay_owed_wakes(task_struct *self)
{
    wake_owed_threads(self);
    for (task_struct *lender : self->parking.borrowed)
        give_back(lender);
    self->parking.borrowed.clear();
}

void run_borrowed_work(task_struct *self)
{
    parking_habits &habits = self->parking;
    for (wake_owed_threads(self); !habits.borrowed.empty(); wake_owed_threads(self)) {
        task_struct *lender = habits.standing_in_for = habits.borrowed.front();
        habits.borrowed.erase(habits.borrowed.begin());
        const bool sleeps_on = do_work_of(lender);
        habits.standing_in_for = nullptr;
        if (!sleeps_on)
            give_back(lender);
    }
}

void abandon_borrowed_work(task_struct *self)
{
    if (task_struct *lender = std::exchange(self->parking.standing_in_for, nullptr))
        give_back(lender);
}

}  // namespace parking

idle_time_skipped::idle_time_skipped()
{
    parking::skipping_idle_time = !is_simulated();
}

// Those who sleep on have told the system a time that the skips have made too long.
idle_time_skipped::~idle_time_skipped()
{
    if (is_simulated())
        return;
    std::lock_guard skip_guard(parking::skip_lock);
    parking::skipping_idle_time = false;
    parking::wake_sleepers_due_by(NO_DEADLINE - 1);
}

}  // namespace tarvo
