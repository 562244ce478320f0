// What the levels need to regenerate data in the Error task.
#include "firmware/volumes/raid/recovery/regenerate.h"

#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/recovery/retry.h"

namespace tarvo {
namespace {

// The address of the block at `offset` in the write's data. It must lie in one element of the list: if not, this locks
// up and returns 0.
u64 address_in_transfer(const preq_struct *write, u32 offset)
{
    const transfer_description &transfer = write->physical_transfer;
    for (u32 i = 0; i < transfer.sg_count && i < INLINE_SG_ELEMENTS; i++) {
        const sg_element element = transfer.sg[i];
        if (offset + BLOCK_BYTES <= element.length)
            return element.address + offset;
        if (offset < element.length)
            break;
        offset -= element.length;
    }
    UART_Print(0, "IBIWS: Unexpected S/G list, lreq=0x%lx, sg_count=%u\n", address_of(write->logical),
               transfer.sg_count);
    LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
    return 0;
}

}  // namespace

bool regen_lock_stripe(const preq_struct *failed, u8 unit, bool *locked, u16 *lock_id)
{
    logical_request *lreq = failed->logical;
    const logical_request *holder = lock_stripe_unless_held(failed->stripe, failed->stripe_length, unit, lreq, lock_id);
    *locked = !holder;
    return holder && holder != lreq && !(lreq->request_type & RT_NO_STRIPE_LOCK);
}

request_status regen_read_sector(unsigned drive, u64 block, u32 offset, u8 xor_option)
{
    u8 *destination = recovery_buffer_address + offset;
    internal_cmd read =
        recovery_command(read_opcode(block, 1), drive, block, xor_option ? recovery_read_address : destination);
    if (xor_option) {
        read.op.options = INTERNAL_XOR_READ;
        read.xor_multiplier = xor_option;
        read.physical->parity_buffer_address = address_of(destination);
    }
    return internal_retry(read);
}

request_status regen_write_sector(unsigned drive, u64 block)
{
    return internal_retry(recovery_command(write_opcode(block, 1), drive, block, recovery_buffer_address));
}

bool is_block_in_write_sequence(unsigned drive, u64 block, const preq_struct *sequence, u64 *address)
{
    *address = 0;
    for (const preq_struct *preq = sequence; preq; preq = preq->next_request) {
        if (preq->drive == preq->parity_drive) {
            UART_Print(0, "IBIWS: Drive is a parity drive!\n");
            LOCKUP(LU_UNEXPECTED_PROGRAM_ERROR, 0, nullptr);
            return false;
        }
        if ((drive != MAX_DRIVES && preq->drive != drive) || preq->operation_type != DISK_OPERATION ||
            !is_write_command(preq))
            continue;

        u64 first;
        u32 count;
        scsi_cdb_to_lba(preq->cdb, &first, &count);
        if (block - first < count) {
            *address = address_in_transfer(preq, static_cast<u32>(block - first) * BLOCK_BYTES);
            return *address != 0;
        }
    }
    return false;
}

}  // namespace tarvo
