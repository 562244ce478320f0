// Sleeping, the clocks, the master tick and the one-shot timers.
#include <cstring>

#include "driver/entry_points.h"
#include "firmware/commands/hooks.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/rtos_lin/teardown.h"
#include "platform/log.h"
#include "platform/wait.h"

namespace tarvo {
namespace {

static_assert(TICKS_PER_SECOND == HZ, "a tick is a jiffy");
constexpr u32 LONGEST_SAS_STALL_US = 100;

shared<u64> total_time;
shared<bool> tmr_running;
OS_Timer *timer_tick_timer_ptr;
u32 ticks_count_down;

// The kernel runs its timers one after another, so the tick never meets itself.
void OS_Timer_Tick(void *argument)
{
    auto *timer = static_cast<OS_Timer *>(argument);
    total_time++;
    // With a reload of 3 the master callback runs on every third tick. The reload must not be 0:
    // the countdown would wrap and run through the whole u32 range first.
    if (--ticks_count_down == 0) {
        ticks_count_down = timer->reload;
        timer->master_callback(nullptr);
    }
    if (tmr_running)
        __mod_timer(&timer->kernel_timer, jiffies() + 1);
}

void start_master_timer(OS_Timer *timer, void (*callback)(void *), u32 reload_ticks)
{
    timer->master_callback = callback;
    timer->reload = ticks_count_down = reload_ticks;
    // The kernel timer runs OS_Timer_Tick with the timer itself as argument. The caller's callback
    // is kept apart in master_callback, and gets null when the tick calls it.
    timer->callback = OS_Timer_Tick;
    timer->argument = timer_tick_timer_ptr = timer;
    init_timer(&timer->kernel_timer, OS_Timer_Tick, timer);
    // Set before arming: a first tick that found it false would not arm the next one.
    tmr_running = true;
    __mod_timer(&timer->kernel_timer, jiffies() + 1);
}

}  // namespace

void OS_sleep(u32 ticks)
{
    might_sleep("the clock");
    const u64 deadline = deadline_in_jiffies(ticks);
    const others_turn meanwhile;
    while (clock_ns() < deadline)
        park(deadline, "the clock");
}

void OS_thread_relinquish()
{
    OS_sleep(1);
}

void OS_StallExecution(u32 microseconds)
{
    // With an adapter found and interrupts on, 101 us already becomes a sleep of one tick, while
    // 100 us is still spun away.
    if (microseconds > LONGEST_SAS_STALL_US && found_sas_adapter && !irqs_disabled())
        OS_sleep(1);
    else
        udelay(microseconds);
}

u32 OS_time_get()
{
    return static_cast<u32>(total_time);
}

u32 OS_LP_Timer()
{
    return static_cast<u32>(coarse_jiffies() * (LP_TIMER_PER_SECOND / HZ));
}

u64 OS_sys_time_get()
{
    wall_time now;
    do_gettimeofday(&now);
    return now.tv_sec;
}

void OS_timer_create(OS_Timer *timer, const char *name, void (*callback)(void *), void *argument, u32 reload_ticks)
{
    *timer = {.in_use = 1, .callback = callback, .argument = argument};
    // The name chooses the kind. "TOTimer" becomes the master tick and starts at once; any other
    // timer stays idle until OS_RequestTimerCall, and its reload_ticks is ignored.
    if (strcmp(name, "TOTimer") == 0)
        start_master_timer(timer, callback, reload_ticks);
    else
        init_timer(&timer->kernel_timer, callback, argument);
}

os_status OS_RequestTimerCall(OS_Timer *timer, u32 delay_us)
{
    if (!tmr_running)
        return OS_SUCCESS;
    if (!timer || !timer->in_use || !timer->callback) {
        printk("selmo: OS_RequestTimerCall: invalid timer 0x%p\n", timer);
        return OS_ERROR;
    }

    // A pending timer keeps its earlier expiry. The delay is first cut to whole milliseconds and
    // then rounded up to ticks: 2500 us counts as 2 ms, and 999 us as no delay.
    if (timer_pending(&timer->kernel_timer))
        printk("OS_RequestTinerCall: returning taking no action. timer=%p delay=%d\n", timer, delay_us);
    else
        __mod_timer(&timer->kernel_timer, jiffies() + div_round_up(delay_us / 1000, MS_PER_TICK));
    return OS_SUCCESS;
}

void OS_timer_deactivate(OS_Timer *timer)
{
    del_timer_sync(&timer->kernel_timer);
}

void stop_master_timer()
{
    // Cleared first, so that a tick already running does not arm another and OS_RequestTimerCall
    // arms nothing more. Only then is the timer deleted.
    tmr_running = false;
    if (timer_tick_timer_ptr)
        OS_timer_deactivate(timer_tick_timer_ptr);
    timer_tick_timer_ptr = nullptr;
}

}  // namespace tarvo
