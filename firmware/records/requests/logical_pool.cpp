// The fixed pool of logical requests.
#include "firmware/records/requests/logical_pool.h"

#include "firmware/drives/hooks.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/stall_queue.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/memory.h"

namespace tarvo {

logical_request *hot_logical;
logical_request *recover_logical;
shared<u32> alloc_logical_stall_count;
shared<u32> lreq_sg_free_count;

namespace {

logical_request *logical_pool_start;
logical_request *thread_logical[MAX_TASKS];

// Guarded by the pool's lock. A stack, so that the request handed out next is the one still in the processor's cache.
logical_request *logical_list[MAX_LOGICAL_REQUESTS];
stall_queue stalled;

// A free request and its partner are poisoned, so that the address sanitizer reports whoever still uses them.
constexpr size_t POISONED_BYTES = sizeof(logical_request) - offsetof(logical_request, unit);

logical_request *pop()
{
    if (IoPathVars.free_logicals == 0)
        return nullptr;

    IoPathVars.free_logicals.reset(IoPathVars.free_logicals - 1);
    logical_request *lreq = logical_list[IoPathVars.free_logicals];
    lreq->is_free = false;
    unpoison_memory(&lreq->unit, POISONED_BYTES);
    unpoison_memory(&lreq->physical->originator_code, PREQ_COMMAND_BYTES);
    return lreq;
}

void push(logical_request *lreq)
{
    poison_memory(&lreq->physical->originator_code, PREQ_COMMAND_BYTES);
    poison_memory(&lreq->unit, POISONED_BYTES);
    lreq->is_free = true;
    logical_list[IoPathVars.free_logicals] = lreq;
    IoPathVars.free_logicals.reset(IoPathVars.free_logicals + 1);
}

}  // namespace

bool init_logical_request_pool()
{
    logical_pool_start = mem_alloc_zeroed<logical_request>(MEM_LPRAM, MEM_NO_WAIT, MAX_LOGICAL_REQUESTS);
    if (!logical_pool_start)
        return false;
    OS_InitializeSpinLock(&IoPathVars.logical_pool_lock, RANK_POOLS);

    for (unsigned i = 0; i < MAX_LOGICAL_REQUESTS; i++) {
        logical_request *lreq = logical_request_at(i);
        sanitize_logical_request(lreq);
        lreq->physical = alloc_physical_startup();
        lreq->physical->logical = lreq;
        lreq->physical->pool_flags |= PREQ_PAIRED;
    }
    for (unsigned i = MAX_LOGICAL_REQUESTS; i-- > 0;)
        push(logical_request_at(i));

    for (logical_request *&reserved : thread_logical) {
        reserved = pop();
        reserved->flags |= LREQ_RESERVED;
    }
    return true;
}

logical_request *alloc_logical_request()
{
    assert_task_context();
    return pop_or_wait(IoPathVars.logical_pool_lock, stalled, alloc_logical_stall_count, pop);
}

logical_request *alloc_logical_request_no_wait()
{
    spin_guard guard(IoPathVars.logical_pool_lock);
    return pop();
}

void free_logical_request(logical_request *lreq)
{
    if (!lreq)
        return;

    finished_with_physical(lreq);
    if (lreq->buffer) {
        __mem_free(MEM_LPRAM, lreq->buffer);
        lreq->buffer = nullptr;
        lreq->buffer_size = 0;
    }
    if (lreq->sg_count > INLINE_SG_ELEMENTS)
        free_logical_sg(lreq);
    sanitize_logical_request(lreq);
    push_and_wake(IoPathVars.logical_pool_lock, stalled, lreq, push);
}

logical_request *get_logical_request()
{
    switch (current_task_id()) {
    case TASK_PAL_EVENT:
        return hot_logical;
    case TASK_ERROR:
        return recover_logical;
    default:
        return alloc_logical_request();
    }
}

void release_logical_request(logical_request *lreq)
{
    if (lreq == hot_logical || lreq == recover_logical)
        finished_with_physical(lreq);
    else
        free_logical_request(lreq);
}

logical_request *get_thread_logical()
{
    return thread_logical[current_task_id()];
}

preq_struct *get_physical_from_logical(logical_request *lreq)
{
    lreq->flags |= LREQ_PHYSICAL_IN_USE;
    sanitize_physical(lreq->physical);
    lreq->physical->logical = lreq;
    return lreq->physical;
}

preq_struct *alloc_or_get_physical_request(logical_request *lreq)
{
    if (!(lreq->flags & LREQ_PHYSICAL_IN_USE))
        return get_physical_from_logical(lreq);

    preq_struct *preq = alloc_physical_request();
    preq->logical = lreq;
    return preq;
}

void finished_with_physical(logical_request *lreq)
{
    if (!lreq)
        return;
    lreq->flags &= ~LREQ_PHYSICAL_IN_USE;
    free_physical_sg(lreq->physical);
}

void free_logical_sg(logical_request *lreq)
{
    lreq->sg_count = 0;
    if (lreq->sg == lreq->simple_array)
        return;

    if (current_task_id() == TASK_NONE)
        queue_free_lpram(lreq->sg);
    else
        __mem_free(MEM_LPRAM, lreq->sg);
    lreq->sg = nullptr;
    lreq->flags &= ~LREQ_SG_ALLOCATED;
    ++lreq_sg_free_count;
}

void sanitize_logical_request(logical_request *lreq)
{
    if (!lreq)
        return;

    lreq->host = {};
    lreq->callback = nullptr;
    lreq->second_callback = nullptr;
    lreq->wcxc_transfer_status.flags.reset();
    lreq->block = 0;
    lreq->request_type.reset();
    lreq->sg = nullptr;
    lreq->sg_count = 0;
    lreq->wake_id.reset(WAKE_NOBODY);
    lreq->extra_retry_count = 0;
    lreq->linked_request = nullptr;
}

unsigned logical_request_is_free(const logical_request *lreq)
{
    const u32 free = IoPathVars.free_logicals;
    for (u32 place = 1; place <= free; place++)
        if (logical_list[free - place] == lreq)
            return place;
    return 0;
}

logical_request *logical_request_at(unsigned index)
{
    return &logical_pool_start[index];
}

}  // namespace tarvo
