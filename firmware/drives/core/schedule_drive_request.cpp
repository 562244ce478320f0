// Takes a chain through its waits, and hands each of its requests to what carries it out.
#include "firmware/drives/core/schedule_drive_request.h"

#include "firmware/board/halapi/dma.h"
#include "firmware/cache/hooks.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/elevator.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

double_list<&preq_struct::next_free, &preq_struct::prev_dma_wait> wait_physical;

namespace {

// The DMA engine's callback for a chain that has waited for its buffers.
void process_ready_physical(preq_struct *first)
{
    {
        interrupts_off lock;
        wait_physical.remove(first);
    }
    queue_all_requests(first);
}

// True when moves are pending and `routine` will be called at their end.
bool call_after_moves(preq_struct *preq, physical_routine routine)
{
    assert_interrupts_off();
    if (preq->wcxc_transfer_status.sequence_count == 0)
        return false;
    SetDMACallback_Physical(routine, preq);
    return true;
}

// While a spare stands beside a member, a write goes to the spare first, and `to_completion_task` then repeats it on
// the member if that still works.
u8 drive_for(const preq_struct *preq, const logical_data *ld)
{
    const u8 spare = ld->spare_map[preq->drive];
    if (is_write_command(preq) && ld->drive_state[spare] != MEMBER_FAILED)
        return spare;
    return serving_drive(ld, preq->drive);
}

// For a read from a drive that is to be rebuilt. A background operation may read the drive that it is about, but not
// take data from another: its source may have been exchanged while it waited for its stripe.
bool may_lack_data(const preq_struct *preq)
{
    if (preq->originator_code != ORIG_INTERNAL_COMMAND)
        return reading_from_rebuilt_blocks(preq, preq->actual_drive);  // true when they are not rebuilt
    return preq->sequence && preq->sequence->actual_drive != preq->actual_drive;
}

// Chooses the drive. Returns STATUS_GOOD when the request can go there, else the status that it ends with.
[[nodiscard]] request_status route(preq_struct *preq)
{
    // A member's state and its spare change together under the global lock.
    interrupts_off lock;
    const logical_data *ld = preq->logical->volume;
    if (preq->originator_code != ORIG_INTERNAL_COMMAND)
        preq->actual_drive = drive_for(preq, ld);

    // When a volume fails, members that were still being rebuilt may be marked MEMBER_OK. A read that is under way must
    // not be served from one of them.
    if (ld->volume_state == VOL_FAILED && is_read_command(preq))
        return STATUS_FAILED;

    const member_state_code state = ld->drive_state[preq->actual_drive];
    if (state == MEMBER_FAILED)
        return is_write_command(preq) && ld->volume_state != VOL_FAILED ? STATUS_RECOVERED : STATUS_FAILED;
    if (state == MEMBER_REBUILD && is_read_command(preq) && may_lack_data(preq))
        return STATUS_FAILED;
    return STATUS_GOOD;
}

void start_disk_operation(preq_struct *preq)
{
    preq->retry_count = DRIVE_REQUEST_RETRIES;
    preq->reset_count = 0;

    const request_status status = route(preq);
    if (status == STATUS_GOOD) {
        queue_elevator_request(preq, false);
        return;
    }
    preq->driver_status = status;
    preq->iop_error = IOP_NOT_SENT;
    physical_request_complete(preq);
}

void start_host_buffer_operation(preq_struct *preq)
{
    const transfer_description &transfer = preq->physical_transfer;
    const u8 direction = is_read_command(preq) ? SGCOPY_TO_HOST : SGCOPY_FROM_HOST;

    preq->wcxc_transfer_status.sequence_num = 0;
    MEM_SGHostCopy(preq->logical, bytes_at(transfer.sg[0].address), transfer.buffer_size * BLOCK_BYTES,
                   transfer.sg_offset, direction | SGCOPY_ASYNC, &preq->wcxc_transfer_status);
    {
        interrupts_off lock;
        if (call_after_moves(preq, to_completion_task))
            return;
    }
    to_completion_task(preq);
}

void complete_zero_check(preq_struct *preq)
{
    preq->driver_status = preq->wcxc_transfer_status.status <= DMA_NON_FATAL_ERROR ? STATUS_GOOD : STATUS_FAILED;
    to_completion_task(preq);
}

void start_zero_check(preq_struct *preq)
{
    const transfer_description &transfer = preq->physical_transfer;
    dma_status &record = preq->wcxc_transfer_status;

    record.sequence_count = 1;
    SetDMACallback_Physical(complete_zero_check, preq);
    if (DMA_PatternCheck(0, 0, 0, transfer.sg[0].address, transfer.buffer_size * BLOCK_BYTES, &record) == HAL_OK)
        return;

    record.sequence_count = 0;
    record.callback = nullptr;
    record.callback_sub = nullptr;
    preq->driver_status = STATUS_FAILED;
    to_completion_task(preq);
}

void start_recover_operation(preq_struct *preq)
{
    interrupts_off lock;
    if (preq->originator_code != ORIG_INTERNAL_COMMAND) {
        const logical_data *ld = preq->logical->volume;
        preq->actual_drive = is_write_command(preq) ? ld->spare_map[preq->drive].get() : serving_drive(ld, preq->drive);
    }
    queue_recovery(preq);
}

}  // namespace

void schedule_drive_request(preq_struct *first, bool lock_needed)
{
    if (!lock_needed || get_stripe_lock(first))
        schedule_locked_drive_request(first);
}

void schedule_locked_drive_request(preq_struct *first)
{
    if (first->wcxc_transfer_status.sequence_count != 0) {
        interrupts_off lock;
        if (call_after_moves(first, process_ready_physical)) {
            wait_physical.push_back(first);
            return;
        }
    }
    queue_all_requests(first);
}

void queue_all_requests(preq_struct *first)
{
    if (is_flush_without_priority(first->logical->request_type))
        check_flush_prioritization_needed(first->logical);

    for (preq_struct *preq = first, *next; preq; preq = next) {
        next = preq->next_request;
        switch (preq->operation_type) {
        case DISK_OPERATION:
            start_disk_operation(preq);
            break;
        case HOST_BUFFER_OPERATION:
            start_host_buffer_operation(preq);
            break;
        case ZERO_CHECK_OPERATION:
        case ZERO_CHECK_OPERATION_FIND_MM:
            start_zero_check(preq);
            break;
        case RECOVER_OPERATION:
            start_recover_operation(preq);
            break;
        default:
            LOCKUP(LU_REQ_INVALID_PHYSICAL_OP, 0, nullptr);
            return;
        }
    }
}

}  // namespace tarvo
