// Events, mailboxes, mutexes and semaphores.
#include "firmware/base/list.h"
#include "firmware/commands/hooks.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/rtos_lin/teardown.h"
#include "platform/log.h"
#include "platform/memory.h"
#include "platform/wait.h"

namespace tarvo {

// A semaphore with one unit, so it records no owner. The link keeps it in active_mutexes, from
// which rm_mutex frees what was never deleted.
struct OS_Mutex {
    semaphore available;
    OS_Mutex *next;
};

struct OS_Semaphore {
    semaphore units;
};

namespace {

constexpr u32 MAX_MAILBOXES = 16;
constexpr u64 TICKS_PER_EVENT_WAIT = 10;

completion OS_thread_event[OS_num_thread_events];
completion OS_thread_mailbox[MAX_MAILBOXES];
shared<u32> OS_num_thread_mailboxes;

constinit spinlock_t mutex_list_lock = {.rank = RANK_INNER};
list_queue<&OS_Mutex::next> active_mutexes;

}  // namespace

void OS_event_flags_set(u32 event)
{
    DEBUG_ASSERT(event < OS_num_thread_events);
    if (event < OS_num_thread_events)
        complete(&OS_thread_event[event]);
}

os_status OS_event_flags_get(u32 event, u32 wait)
{
    if (event >= OS_num_thread_events) {
        printk("%s: invalid requested_flags ask for %d\n", __func__, event);
        return OS_TIMED_OUT;
    }
    // A wait of 0 means for ever here, not a mere look. Other values count in steps of ten ticks:
    // a wait of 5 sets the deadline 50 ticks ahead.
    const bool for_ever = wait == 0 || wait == OS_WAIT_FOREVER;
    const u64 deadline = for_ever ? NO_DEADLINE : deadline_in_jiffies(TICKS_PER_EVENT_WAIT * wait);
    const others_turn meanwhile;
    return wait_for_completion_until(&OS_thread_event[event], deadline) ? OS_SUCCESS : OS_TIMED_OUT;
}

os_status OS_queue_create(u32 *queue, const char *name)
{
    // Numbers are handed out from 0 to 15 and are not given back, so a seventeenth request fails
    // however few queues are still in use.
    if (OS_num_thread_mailboxes == MAX_MAILBOXES)
        return OS_ERROR;
    *queue = OS_num_thread_mailboxes++;
    printk("OS_queue_create for %s successful, mailbox_number is %d, msgid is %x\n", name, *queue, *queue);
    return OS_SUCCESS;
}

void OS_queue_send(u32 queue)
{
    // The number is used as an index without a check, so it must come from OS_queue_create.
    complete(&OS_thread_mailbox[queue]);
}

void OS_queue_receive(u32 queue)
{
    const others_turn meanwhile;
    wait_for_completion(&OS_thread_mailbox[queue]);
}

void OS_wake_all_waiters()
{
    // Each event and each mailbox in use gets one completion, whether or not somebody waits there.
    // One left over lets the next wait return at once, so a woken task has to look at why it was
    // woken.
    for (completion &event : OS_thread_event)
        complete(&event);
    for (u32 queue = 0; queue < OS_num_thread_mailboxes; queue++)
        OS_queue_send(queue);
}

os_status OS_mutex_create(OS_Mutex **mutex, const char *)
{
    // When memory runs out the caller's pointer becomes null, which OS_mutex_get and OS_mutex_put
    // refuse with a message.
    OS_Mutex *created = *mutex = static_cast<OS_Mutex *>(vmklnx_kzalloc(sizeof(OS_Mutex)));
    if (!created) {
        printk("Error, unable to create mutex.\n");
        return OS_ERROR;
    }
    sema_init(&created->available, 1);

    spinlock_guard guard(mutex_list_lock);
    active_mutexes.push_front(created);
    return OS_SUCCESS;
}

os_status OS_mutex_get(OS_Mutex *mutex, u32 wait_ticks)
{
    if (!mutex) {
        printk("<4>qvvx: Cannot get mutex\n");
        return OS_ERROR;
    }
    if (wait_ticks == OS_NO_WAIT)
        return down_trylock(&mutex->available) == 0 ? OS_SUCCESS : OS_ERROR;
    if (wait_ticks == OS_WAIT_FOREVER) {
        // A free mutex is taken straight away; the others get their turn only when there is really
        // something to wait for.
        if (down_trylock(&mutex->available) == 0)
            return OS_SUCCESS;
        const others_turn meanwhile;
        down(&mutex->available);
        return OS_SUCCESS;
    }

    // A limited wait polls instead of queueing: a limit of 3 means three tries, each failed one
    // followed by a sleep of one tick. A waiter blocked in down may therefore get the mutex first.
    for (u32 attempt = 0; attempt < wait_ticks; attempt++) {
        if (down_trylock(&mutex->available) == 0)
            return OS_SUCCESS;
        OS_sleep(1);
    }
    return OS_TIMED_OUT;
}

void OS_mutex_put(OS_Mutex *mutex)
{
    if (!mutex) {
        printk("<4>tarvo: Cannot put mutex\n");
        return;
    }
    // This only warns. The mutex is released all the same, since up does not sleep.
    if (in_interrupt())
        printk("<4>tarvo: Calling mutex_unlock from interrupt_context\n");
    up(&mutex->available);
}

os_status OS_mutex_delete(OS_Mutex *mutex)
{
    spinlock_guard guard(mutex_list_lock);
    // Only a mutex found in the list is freed, so deleting the same one twice gives OS_ERROR and
    // not a double free.
    if (!active_mutexes.remove(mutex))
        return OS_ERROR;
    vmklnx_kfree(mutex);
    return OS_SUCCESS;
}

void rm_mutex()
{
    // The lock is not held here because OS_mutex_delete takes it for every mutex. Nobody may
    // create or delete mutexes meanwhile.
    while (!active_mutexes.empty())
        (void)OS_mutex_delete(active_mutexes.front());  // a listed mutex is never refused
}

os_status OS_semaphore_create(OS_Semaphore **semaphore, const char *, u32 count)
{
    *semaphore = static_cast<OS_Semaphore *>(vmklnx_kzalloc(sizeof(OS_Semaphore)));
    if (!*semaphore) {
        printk("qvvx: Error, unable to create semaphore.\n");
        return OS_ERROR;
    }
    // Semaphores are in no list, unlike mutexes, so rm_mutex does not free them: each needs its
    // own OS_semaphore_delete.
    sema_init(&(*semaphore)->units, count);
    return OS_SUCCESS;
}

os_status OS_semaphore_get(OS_Semaphore *semaphore, u32 wait)
{
    if (!semaphore)
        return OS_ERROR;
    if (wait == OS_NO_WAIT)
        return down_trylock(&semaphore->units) == 0 ? OS_SUCCESS : OS_ERROR;
    // There is no limited wait as for a mutex: a number of ticks is refused without touching the
    // count.
    if (wait != OS_SEMAPHORE_WAIT) {
        printk("qvvx: Error unrecognized semaphore wait option.\n");
        return OS_ERROR;
    }
    const others_turn meanwhile;
    down(&semaphore->units);
    return OS_SUCCESS;
}

os_status OS_semaphore_put(OS_Semaphore *semaphore)
{
    if (!semaphore)
        return OS_ERROR;
    up(&semaphore->units);
    return OS_SUCCESS;
}

os_status OS_semaphore_delete(OS_Semaphore *semaphore)
{
    if (!semaphore)
        return OS_ERROR;
    vmklnx_kfree(semaphore);
    return OS_SUCCESS;
}

}  // namespace tarvo
