// Drive requests that wait for each other, and the XOR work between them.
//
// A chain is linked through `next_request`. When it must wait for other requests, as the writes of a parity update wait
// for its reads, each of those (a member) names the chain's first request (the head) in `sequence`, and the head's
// `sequence_count` says how many are still out. A member is counted out only when its data has been XORed in, and
// whoever counts out the last one starts the chain: so it starts once, and with its parity whole. If a member has
// failed, the chain is completed as failed without reaching a drive, though never while a move still uses one of its
// buffers. A request that has a hold of the stripe lock (`has_stripe_hold`) drops it when it ends, whether or not it
// was sent.
#include "firmware/drives/core/sequence.h"

#include <utility>

#include "firmware/base/list.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// In a request with XFER_STAGING_COPY: the part of the staging buffer that the host has asked for.
constexpr unsigned STAGED_HOST_ELEMENT = 2;

void release_stripe_hold(const preq_struct *preq)
{
    unlock_stripe(preq->logical->unit, preq->stripe_lock_id);
}

void mark_not_sent(preq_struct *preq)
{
    preq->driver_status = STATUS_FAILED;
    preq->iop_error = IOP_NOT_SENT;
}

bool is_plain_write(const preq_struct *preq)
{
    const preq_operation operation = preq->operation_type;
    return is_write_command(preq) && operation != HOST_BUFFER_OPERATION && operation != ZERO_CHECK_OPERATION &&
           operation != ZERO_CHECK_OPERATION_FIND_MM;
}

// For a head marked RECOVER_OPERATION: a read was unreadable, so the parity buffer is wrong. The parity writes go to
// the Error task, which makes the parity sector by sector and may need the old data for that, so the data writes become
// their sequence and wait. Returns the first parity write.
preq_struct *resequence_parity_writes_first(preq_struct *head)
{
    head->operation_type = DISK_OPERATION;

    list_queue<&preq_struct::next_request> parity = {}, data = {};
    for (preq_struct *write = head, *next; write; write = next) {
        if (!is_plain_write(write)) {
            UART_Print(0, "FAILED: RPWF: Unanticipated operation type found in sequence!\n");
            LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
            return nullptr;
        }
        next = write->next_request;
        (write->drive == write->parity_drive ? parity : data).push_back(write);
    }
    if (parity.empty() || data.empty()) {
        UART_Print(0, "FAILED: RPWF: Didn't find both parity & data writes!!\n");
        LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
        return nullptr;
    }

    for (preq_struct *write : parity) {
        if (has_stripe_hold(write))
            release_stripe_hold(write);
        write->sequence = data.front();
        write->operation_type = RECOVER_OPERATION;
    }
    data.front()->stripe_operation = 0;
    data.front()->sequence_count = parity.size();
    return parity.front();
}

void recheck_sequence_on_dma_completion(preq_struct *member)
{
    if (check_for_sequence(member))
        queue_completion(member);
}

// `preq` must not be completed, which frees its buffer, while a DMA move still uses that. In that case this returns
// true, having made `preq` a failed head that waits for `member` alone: when the move ends, `member` is counted out
// again and the rest of the chain is failed.
bool fail_after_moves(preq_struct *preq, preq_struct *member)
{
    interrupts_off lock;
    if (preq->wcxc_transfer_status.sequence_count == 0)
        return false;

    member->sequence = preq;
    preq->sequence_count = 1;
    preq->driver_status = STATUS_FAILED;
    SetDMACallback_Physical(recheck_sequence_on_dma_completion, member, DMA_CALL_WITH_REQUEST | DMA_RECORD_OF_SEQUENCE);
    return true;
}

bool fail_chain(preq_struct *head, preq_struct *member)
{
    for (preq_struct *preq = head, *next; preq; preq = next) {
        if (fail_after_moves(preq, member))
            return false;
        next = preq->next_request;
        mark_not_sent(preq);
        to_completion_task(preq);
    }
    return true;
}

void pass_outcome_to_head(const preq_struct *member, preq_struct *head)
{
    if (member->driver_status != STATUS_GOOD) {
        interrupts_off lock;
        update_parent_status(member);
        if (!status_succeeded(member->driver_status))
            mark_not_sent(head);
    }
    if (const u16 dma_errors = member->wcxc_transfer_status.status)
        head->wcxc_transfer_status.status |= dma_errors;
}

// Starts or fails the chain, now that `last_member` has been counted out. Returns as `check_for_sequence` does.
bool continue_sequence(preq_struct *head, preq_struct *last_member)
{
    if (const u16 dma_errors = head->wcxc_transfer_status.status) {
        UART_Print(0, "DMA operation failed: preq=%8p sequence=%8p; type=%08X  status=%04X\n", last_member, head,
                   logical_type_of(last_member).bits, dma_errors);
        head->driver_status = STATUS_FAILED;
    }
    if (!status_succeeded(head->driver_status))
        return fail_chain(head, last_member);

    if (head->operation_type == RECOVER_OPERATION_POTENTIAL) {
        head->driver_status = STATUS_RETRY | STATUS_FAILED;
        update_parent_status(head);
        return fail_chain(head, last_member);
    }

    preq_struct *first = head->operation_type == RECOVER_OPERATION ? resequence_parity_writes_first(head) : head;
    if (first)
        schedule_drive_request(first, false);
    return true;
}

void start_xor_moves(preq_struct *preq)
{
    dma_status *record = &preq->wcxc_transfer_status;
    const transfer_description &transfer = preq->physical_transfer;
    const sg_element *sg = transfer.sg;
    const unsigned targets = preq->xor_multiply_count;

    record->status = 0;
    record->sequence_count = div_round_up(targets, 2);
    for (unsigned i = 1; i < targets; i += 2)
        DMA_MulticastMove(record->sequence_num | DMA_XOR_FIRST | DMA_XOR, sg[0].address, sg[i].address,
                          sg[i + 1].address, sg[0].length, record);
    if (targets % 2 != 0)
        DMA_SimpleMove(record->sequence_num | DMA_XOR, sg[0].address, sg[targets].address, sg[0].length, record);

    if (is_read_command(preq) && (transfer.flags & XFER_STAGING_COPY)) {
        record->sequence_num = 0;
        MEM_SGHostCopy(preq->logical, bytes_at(sg[STAGED_HOST_ELEMENT].address), sg[STAGED_HOST_ELEMENT].length,
                       transfer.sg_offset, SGCOPY_TO_HOST | SGCOPY_ASYNC, record);
    }
}

}  // namespace

bool check_for_sequence(preq_struct *preq)
{
    if (has_stripe_hold(preq)) {
        release_stripe_hold(preq);
        return true;
    }

    preq_struct *head = preq->sequence;
    pass_outcome_to_head(preq, head);
    return --head->sequence_count != 0 || continue_sequence(head, preq);
}

bool send_dma_xor_sequence(preq_struct *preq)
{
    if (preq->xor_multiply_count != XOR_MOVES_STARTED && !status_failed(preq->driver_status)) {
        start_xor_moves(preq);

        interrupts_off lock;
        if (preq->wcxc_transfer_status.sequence_count != 0) {
            preq->xor_multiply_count = XOR_MOVES_STARTED;
            SetDMACallback_Physical(to_completion_task, preq);
            return true;
        }
    }

    if (xrram_desc *staging = std::exchange(preq->physical_transfer.datum_staging_buffer_index, nullptr))
        XRRAM_Free(staging);
    return false;
}

bool send_dma_rxor_sequence(preq_struct *preq)
{
    if (!is_read_command(preq))
        return false;
    if (std::exchange(preq->xor_read, 0) != 1 || !status_succeeded(preq->driver_status))
        return false;

    dma_status *record = &preq->wcxc_transfer_status;
    const transfer_description &transfer = preq->physical_transfer;
    record->sequence_count = 1;
    SetDMACallback_Physical(to_completion_task, preq);
    DMA_SimpleMove(record->sequence_num | DMA_XOR, transfer.sg[0].address, preq->parity_buffer_address,
                   transfer.bytes_to_transfer, record);
    return true;
}

}  // namespace tarvo
