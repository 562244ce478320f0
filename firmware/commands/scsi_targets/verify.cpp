// VERIFY: reads blocks of a volume from the drives, and compares them with the host's if it asks for that.
#include "firmware/commands/scsi_targets/verify.h"

#include "firmware/bkgnd/expand/host_requests.h"
#include "firmware/board/halapi/dma.h"
#include "firmware/cache/host/host_request.h"
#include "firmware/commands/parse/dispatch.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/drives/core/sg.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"

namespace tarvo {
namespace {

// Byte 1 of the CDB.
constexpr u8 VRPROTECT_MASK = 0xE0;

constexpr u8 GROUP_NUMBER_MASK = 0x1F;

verify_byte_check byte_check_of(const u8 *cdb)
{
    // The short form has its address in these bits.
    const u8 mode = cdb[0] == SCSI_VERIFY_6 ? 0 : cdb[1] & VERIFY_BYTE_CHECK_MASK;
    return mode == VERIFY_COMPARE_ALL || mode == VERIFY_COMPARE_WITH_ONE_BLOCK ? verify_byte_check{mode}
                                                                               : VERIFY_READ_ONLY;
}

bool has_unsupported_fields(const u8 *cdb)
{
    return cdb[1] & VRPROTECT_MASK || (cdb[0] == SCSI_VERIFY_10 && cdb[6] & GROUP_NUMBER_MASK) ||
           (cdb[0] == SCSI_VERIFY_16 && cdb[14] & GROUP_NUMBER_MASK);
}

// One stretch of the volume, and where it is read to.
struct verify_chunk {
    u8 unit;
    u64 block;
    u32 count;
    const sector_buffer &buffer;
};

void prepare_read(logical_request *read, const verify_chunk &chunk)
{
    read->request_type = RT_READ_WRITE | RT_TASK_WAITS | RT_NO_STRIPE_LOCK;
    read->command = BMIC_READ;
    read->status = STATUS_GOOD;
    read->unit = chunk.unit;
    read->block = chunk.block;
    read->block_count = chunk.count;
    read->wake_id = static_cast<u16>(current_task_id());
    set_single_sg(read, chunk.buffer, chunk.count * BLOCK_BYTES);
}

// Returns the status of the read. Nobody repeats a request for which the Parse task waits.
[[nodiscard]] request_status read_under_stripe_lock(logical_request *read, const verify_chunk &chunk)
{
    for (read->retry_count = LOGICAL_RETRIES;; read->retry_count--) {
        // The layout comes before the lock: an expansion that has to pass first needs the same stripes.
        prepare_read(read, chunk);
        read->volume = logical_request_to_logical_data(read);
        if (!read->volume)
            return STATUS_FAILED;

        // The holder lets go when its drive requests end. That may take a retry, and a command that had to wait for
        // the cache is executed by the very task that runs these.
        u16 lock_id = 0;
        {
            const host_io_held hold(unit_bit(chunk.unit));  // or writes to the row could follow each other for ever
            wait_without_limit(
                [&] { return !lock_unlocked_st_internal(chunk.block, chunk.count, chunk.unit, 1, read, &lock_id); },
                dispatch_ready_logicals);
        }
        execute_logical_request(read);
        suspend_until_complete();

        interrupts_off lock;
        unlock_stripe(chunk.unit, lock_id);
        if (!(read->status & STATUS_RETRY) || read->retry_count == 0)
            return read->status;
    }
}

// Destroys the chunk's data.
bool chunk_equals(const verify_chunk &chunk, const sector_buffer &expected)
{
    const u32 bytes = chunk.count * BLOCK_BYTES;
    dma_status record = {.sequence_count = 1};
    DMA_SimpleMove(DMA_RUN_TO_COMPLETION | DMA_XOR, expected.address(), chunk.buffer.address(), bytes, &record);
    return record.status == 0 && XOR_ZeroCheck(chunk.buffer.address(), bytes);
}

handler_result report_failed_read(logical_request *lreq)
{
    const logical_data *volume = unit_cfg(lreq->unit);
    if (valid_unit_state_for_io(volume))
        return scsi_fail(lreq, STATUS_FAILED, SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR);
    build_volume_state_specific_sense_data(lreq, volume->volume_state);
    return HANDLER_FINISHED;
}

handler_result verify_blocks(logical_request *lreq, logical_request *read)
{
    const verify_byte_check check = byte_check_of(lreq->cdb);
    const u32 chunk_blocks = check == VERIFY_COMPARE_WITH_ONE_BLOCK ? 1 : lreq->block_count;
    const sector_buffer actual = XRRAM_buffer(chunk_blocks);
    sector_buffer expected;
    if (check != VERIFY_READ_ONLY) {
        expected = XRRAM_buffer(chunk_blocks);
        MEM_SGHostCopy(lreq, expected, chunk_blocks * BLOCK_BYTES, 0, SGCOPY_FROM_HOST);
    }

    // A host takes a recovered error for success, so it is reported only when every block has been looked at.
    bool recovered = false;
    for (u32 done = 0; done < lreq->block_count; done += chunk_blocks) {
        const verify_chunk chunk = {lreq->unit, lreq->block + done, chunk_blocks, actual};
        const request_status status = read_under_stripe_lock(read, chunk);
        if (status_failed(status))
            return report_failed_read(lreq);
        if (check != VERIFY_READ_ONLY && !chunk_equals(chunk, expected))
            return scsi_fail(lreq, STATUS_FAILED, SENSE_MISCOMPARE, ASC_MISCOMPARE_DURING_VERIFY);
        recovered |= status != STATUS_GOOD;
    }
    if (recovered)
        return scsi_fail(lreq, STATUS_RECOVERED, SENSE_RECOVERED_ERROR, ASC_RECOVERED_WITH_CORRECTION);
    return HANDLER_FINISHED;
}

}  // namespace

handler_result scsi_VerifyData(logical_request *lreq)
{
    if (is_for_controller(lreq))
        return scsi_invalid_command(lreq);
    const logical_data *volume = get_logical_data(lreq->unit);
    if (!volume)
        return scsi_refuse(lreq, ASC_LUN_NOT_SUPPORTED);
    if (!valid_unit_state_for_io(volume)) {
        build_volume_state_specific_sense_data(lreq, volume->volume_state);
        return HANDLER_FINISHED;
    }

    scsi_cdb_to_lba(lreq->cdb, &lreq->block, &lreq->block_count);
    if (lreq->block > volume->blocks_on_volume || lreq->block_count > volume->blocks_on_volume - lreq->block)
        return scsi_refuse(lreq, ASC_LBA_OUT_OF_RANGE);
    lreq->status = STATUS_GOOD;
    if (lreq->block_count == 0)
        return HANDLER_FINISHED;
    if (has_unsupported_fields(lreq->cdb) || lreq->block_count > get_xrram_max_alloc_size_in_sectors() / 2)
        return scsi_refuse(lreq, ASC_INVALID_FIELD_IN_CDB);

    // It is the drives that are to be verified, so they must have what the host has written.
    const cache_op_status flushed = invalidate_cache_for_big_request(lreq);
    if (flushed == CACHE_OP_PARKED)
        return HANDLER_IN_FLIGHT;
    if (flushed != CACHE_OP_BYPASSED)
        return scsi_fail(lreq, STATUS_FAILED, SENSE_MEDIUM_ERROR, ASC_WRITE_ERROR);

    logical_request *read = alloc_logical_request();
    const handler_result result = verify_blocks(lreq, read);
    free_logical_request(read);
    return result;
}

}  // namespace tarvo
