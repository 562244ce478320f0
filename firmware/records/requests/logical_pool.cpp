// The fixed pool of logical requests.
#include "firmware/records/requests/logical_pool.h"

#include "firmware/drives/core/complete_task.h"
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

    logical_request *request = logical_list[--IoPathVars.free_logicals];
    request->is_free = false;
    unpoison_memory(&request->unit, POISONED_BYTES);
    unpoison_memory(&request->physical->originator_code, PREQ_COMMAND_BYTES);
    return request;
}

void push(logical_request *request)
{
    poison_memory(&request->physical->originator_code, PREQ_COMMAND_BYTES);
    poison_memory(&request->unit, POISONED_BYTES);
    request->is_free = true;
    logical_list[IoPathVars.free_logicals++] = request;
}

}  // namespace

int init_logical_request_pool()
{
    logical_pool_start = mem_alloc_zeroed<logical_request>(MEM_LPRAM, MEM_NO_WAIT, MAX_LOGICAL_REQUESTS);
    if (!logical_pool_start)
        return -1;
    OS_InitializeSpinLock(&IoPathVars.logical_pool_lock);

    for (unsigned i = 0; i < MAX_LOGICAL_REQUESTS; i++) {
        logical_request *request = logical_request_at(i);
        sanitize_logical_request(request);
        request->physical = alloc_physical_startup();
        request->physical->logical = request;
        request->physical->pool_flags |= PREQ_PAIRED;
    }
    for (unsigned i = MAX_LOGICAL_REQUESTS; i-- > 0;)
        push(logical_request_at(i));

    for (logical_request *&reserved : thread_logical) {
        reserved = pop();
        reserved->flags |= LREQ_RESERVED;
    }
    return 0;
}

logical_request *alloc_logical_request()
{
    return pop_or_wait(IoPathVars.logical_pool_lock, stalled, alloc_logical_stall_count, pop);
}

logical_request *alloc_logical_request_no_wait()
{
    spin_guard guard(IoPathVars.logical_pool_lock);
    return pop();
}

void free_logical_request(logical_request *request)
{
    if (!request)
        return;

    finished_with_physical(request);
    if (request->buffer) {
        __mem_free(MEM_LPRAM, request->buffer);
        request->buffer = nullptr;
        request->buffer_size = 0;
    }
    if (request->sg_count > INLINE_SG_ELEMENTS)
        free_logical_sg(request);
    sanitize_logical_request(request);
    push_and_wake(IoPathVars.logical_pool_lock, stalled, request, push);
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

void release_logical_request(logical_request *request)
{
    if (request == hot_logical || request == recover_logical)
        finished_with_physical(request);
    else
        free_logical_request(request);
}

logical_request *get_thread_logical()
{
    return thread_logical[current_task_id()];
}

preq_struct *get_physical_from_logical(logical_request *request)
{
    request->flags |= LREQ_PHYSICAL_IN_USE;
    sanitize_physical(request->physical);
    request->physical->logical = request;
    return request->physical;
}

preq_struct *alloc_or_get_physical_request(logical_request *request)
{
    if (!(request->flags & LREQ_PHYSICAL_IN_USE))
        return get_physical_from_logical(request);

    preq_struct *physical = alloc_physical_request();
    physical->logical = request;
    return physical;
}

void finished_with_physical(logical_request *request)
{
    if (!request)
        return;
    request->flags &= ~LREQ_PHYSICAL_IN_USE;
    free_physical_sg(request->physical);
}

void free_logical_sg(logical_request *request)
{
    request->sg_count = 0;
    if (request->sg == request->simple_array)
        return;

    if (current_task_id() == TASK_NONE)
        queue_free_lpram(request->sg);
    else
        __mem_free(MEM_LPRAM, request->sg);
    request->sg = nullptr;
    request->flags &= ~LREQ_SG_ALLOCATED;
    ++lreq_sg_free_count;
}

void sanitize_logical_request(logical_request *request)
{
    if (!request)
        return;

    request->host = {};
    request->callback = nullptr;
    request->second_callback = nullptr;
    request->wcxc_transfer_status.flags.reset();
    request->block = 0;
    request->request_type.reset();
    request->sg = nullptr;
    request->sg_count = 0;
    request->wake_id.reset(WAKE_NOBODY);
    request->extra_retry_count = 0;
    request->linked_request = nullptr;
}

unsigned logical_request_is_free(const logical_request *request)
{
    const u32 free = IoPathVars.free_logicals;
    for (u32 place = 1; place <= free; place++)
        if (logical_list[free - place] == request)
            return place;
    return 0;
}

logical_request *logical_request_at(unsigned index)
{
    return &logical_pool_start[index];
}

}  // namespace tarvo
