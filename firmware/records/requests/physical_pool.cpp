// The fixed pool of physical requests.
#include "firmware/records/requests/physical_pool.h"

#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/stall_queue.h"
#include "firmware/runtime/tasks/task_control.h"
#include "platform/memory.h"

namespace tarvo {

preq_struct *physical_pool_start;
shared<u32> alloc_physical_stall_count;
shared<u32> preq_sg_free_count;

namespace {

// Guarded by the pool's lock, like the free list. The number is read without it.
stall_queue stalled;
shared<u32> free_count;

// A free request is poisoned, so that the address sanitizer reports whoever still uses it.
preq_struct *pop()
{
    preq_struct *preq = IoPathVars.free_physicals.pop_front();
    if (preq) {
        preq->is_free = false;
        free_count.reset(free_count - 1);
        unpoison_memory(&preq->originator_code, PREQ_COMMAND_BYTES);
    }
    return preq;
}

void push(preq_struct *preq)
{
    poison_memory(&preq->originator_code, PREQ_COMMAND_BYTES);
    preq->is_free = true;
    IoPathVars.free_physicals.push_front(preq);
    free_count.reset(free_count + 1);
}

bool has_overflow_list(const preq_struct *preq)
{
    return preq->physical_transfer.sg_count > INLINE_SG_ELEMENTS;
}

// The port driver may need two elements more than there are.
void *alloc_port_list(u32 elements)
{
    return __mem_alloc(MEM_SHRAM, MEM_WAIT, (elements - INLINE_SG_ELEMENTS + 2) * sizeof(sg_element));
}

}  // namespace

bool init_physical_request_pool()
{
    physical_pool_start = mem_alloc_zeroed<preq_struct>(MEM_LPRAM, MEM_NO_WAIT, MAX_PHYSICAL_REQUESTS);
    if (!physical_pool_start)
        return false;

    OS_InitializeSpinLock(&IoPathVars.physical_pool_lock, RANK_POOLS);
    for (unsigned i = MAX_PHYSICAL_REQUESTS; i-- > 0;)
        push(&physical_pool_start[i]);
    return true;
}

preq_struct *alloc_physical_request()
{
    assert_task_context();
    return pop_or_wait(IoPathVars.physical_pool_lock, stalled, alloc_physical_stall_count, pop);
}

preq_struct *alloc_physical_startup()
{
    {
        spin_guard guard(IoPathVars.physical_pool_lock);
        if (preq_struct *preq = pop())
            return preq;
    }
    LOCKUP(LU_MEM_ALLOC_PHYSICAL_STARTUP, 0, nullptr);
    return nullptr;
}

void free_physical_request(preq_struct *preq)
{
    if (!preq)
        return;

    free_physical_sg(preq);
    if (preq->pool_flags & PREQ_PAIRED)
        return;
    sanitize_physical(preq);
    push_and_wake(IoPathVars.physical_pool_lock, stalled, preq, push);
}

void alloc_physical_sg(preq_struct *preq, u32 elements)
{
    assert_task_context();
    transfer_description &transfer = preq->physical_transfer;
    const size_t bytes = sizeof(sg_overflow) + (elements - INLINE_SG_ELEMENTS) * sizeof(sg_element);

    transfer.PAL_sg_ptr = alloc_port_list(elements);
    transfer.sg_ptr = static_cast<sg_overflow *>(__mem_alloc(MEM_LPRAM, MEM_WAIT, bytes));
    transfer.sg_ptr->other_users = 0;
}

void share_physical_sg(preq_struct *copy)
{
    assert_task_context();
    if (!has_overflow_list(copy))
        return;

    transfer_description &transfer = copy->physical_transfer;
    ++transfer.sg_ptr->other_users;
    transfer.PAL_sg_ptr = alloc_port_list(transfer.sg_count);
}

void free_physical_sg(preq_struct *preq)
{
    if (!preq || !has_overflow_list(preq))
        return;

    transfer_description &transfer = preq->physical_transfer;
    sg_overflow *list = transfer.sg_ptr;
    void *port_list = transfer.PAL_sg_ptr;
    transfer.sg_ptr = nullptr;
    transfer.PAL_sg_ptr = nullptr;
    transfer.sg_count = 0;

    if (list->other_users-- == 0) {
        ++preq_sg_free_count;
        __mem_free(MEM_LPRAM, list);
    }
    __mem_free(MEM_SHRAM, port_list);
}

void sanitize_physical(preq_struct *preq)
{
    if (!preq)
        return;

    dma_status &dma = preq->wcxc_transfer_status;
    dma.status.reset();
    dma.flags.reset();
    dma.sequence_count.reset();
    dma.callback = nullptr;

    transfer_description &transfer = preq->physical_transfer;
    transfer.host_sg_flags = 0;
    transfer.flags = {};
    transfer.buffer_index = nullptr;
    transfer.datum_staging_buffer_index = nullptr;

    preq->failed_after = 0;
    preq->readable_blocks = 0;
    preq->request_type = PREQ_TYPE_SCSI;
    preq->q_type = 0;
    preq->priority = SMGR_PRIORITY_NONE;
    preq->scsi_lun = 0;
    preq->next_request = nullptr;
    preq->sequence = nullptr;
    preq->xor_read = 0;
    preq->xor_multiply_count = 0;
}

unsigned physical_requests_available()
{
    return free_count;
}

unsigned physical_request_is_free(const preq_struct *preq)
{
    unsigned place = 1;
    for (const preq_struct *free : IoPathVars.free_physicals) {
        if (free == preq)
            return place;
        place++;
    }
    return 0;
}

}  // namespace tarvo
