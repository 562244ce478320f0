// Kernel timers. Their routines run one after another in the timer context, where nothing may sleep.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct timer_list {
    void (*function)(void *data);
    void *data;

    // The kernel's.
    u64 expires;
    bool pending;
    timer_list *next;
};

void init_timer(timer_list *timer, void (*function)(void *), void *data);

// Arms the timer, or moves it, to the jiffy `expires`; one that has passed means the next.
void __mod_timer(timer_list *timer, u64 expires);

bool timer_pending(const timer_list *timer);

// Tells whether the timer was pending. It waits out the timer's routine, so the caller holds no spinlock.
bool del_timer_sync(timer_list *timer);

}  // namespace tarvo
