// Builds, runs and takes apart the chain of one background operation.
#include "firmware/volumes/raid/common/background_io.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/drives/core/request_core.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/retry_counts.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/records/volumes/surface_progress.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/mapping.h"
#include "firmware/volumes/raid/parity/parity_segment.h"

namespace tarvo {
namespace {

constexpr lock_policy TAKE_LOCK = {.check = true, .take = true};

// The reads deliver or XOR their data into the buffer of `final_request`, which then writes it or checks that it is
// zero. All are ORIG_INTERNAL_COMMAND, which completion does not free: their statuses can be read afterwards, and
// `release` frees them.
struct background_chain {
    preq_struct *first_read;
    preq_struct *final_request;
    xrram_desc *buffer_index;
};

preq_struct *new_internal_request(logical_request *lreq, const member_range &range, const source_list &sources,
                                  u8 command)
{
    preq_struct *preq = new_drive_request(lreq);
    preq->originator_code = ORIG_INTERNAL_COMMAND;
    preq->parity_group_number = static_cast<u8>(sources.group);
    preq->block = range.block;
    preq->stripe = sources.lock_block;
    preq->stripe_length = sources.lock_count;
    build_cdb(command, preq, range.block, range.count, {});
    return preq;
}

preq_operation final_operation_of(u32 mode)
{
    if (mode == BKGND_MODE_GENERATE)
        return DISK_OPERATION;
    return mode == BKGND_MODE_FIND_MISMATCH ? ZERO_CHECK_OPERATION_FIND_MM : ZERO_CHECK_OPERATION;
}

// A single read goes straight into the result. Several arrive in any order, and are XORed into it.
void add_reads(background_chain *chain, const member_range &range, const source_list &sources, u8 *result)
{
    const bool plain_copy = sources.count == 1;
    preq_struct **link = &chain->first_read;
    for (u32 i = 0; i < sources.count; i++) {
        preq_struct *read = *link = new_internal_request(chain->final_request->logical, range, sources, BMIC_READ);
        read->drive = sources.member[i];
        read->actual_drive = sources.drive[i];
        read->sequence = chain->final_request;
        if (plain_copy) {
            describe_buffer(read, result, range.count);
        } else {
            give_own_buffer(read, range.count);
            read->xor_read = 1;
            read->parity_buffer_address = address_of(result);
        }
        sa.drive_block[sources.drive[i]] = range.block;
        link = &read->next_request;
    }
    if (!plain_copy)
        zero_xor_target(chain->first_read, result, range.count);
}

// False, with nothing built, when the operation cannot be done.
bool build_chain(const member_range &range, source_finder find_sources, u32 mode, lreq_type request_type,
                 logical_request *lreq, background_chain *chain)
{
    source_list sources = {};
    if ((request_type & RT_REBUILD) && range.ld->drive_state[range.target] != MEMBER_REBUILD)
        return false;
    if (!find_sources(range, mode, &sources))
        return false;

    lreq->unit = range.unit;
    lreq->volume = range.ld;
    lreq->command = BMIC_READ;
    lreq->status = STATUS_GOOD;
    lreq->request_type = request_type;
    lreq->physical_count = sources.count + 1;
    lreq->block = sources.lock_block;

    preq_struct *final_request = chain->final_request = new_internal_request(lreq, range, sources, BMIC_WRITE);
    u8 *result = XRRAM_Alloc(range.count, &chain->buffer_index);
    describe_buffer(final_request, result, range.count);
    final_request->operation_type = final_operation_of(mode);
    final_request->actual_drive = final_request->drive = range.target;
    set_stripe_hold(final_request, true);
    final_request->sequence_count = sources.count;
    add_reads(chain, range, sources, result);
    return true;
}

void release(logical_request *lreq, const background_chain &chain)
{
    XRRAM_Free(chain.buffer_index);
    for (preq_struct *read = chain.first_read, *next; read; read = next) {
        next = read->next_request;
        free_physical_request(read);
    }
    free_physical_request(chain.final_request);
    finished_with_physical(lreq);
}

background_result result_of_failed_read(const preq_struct *read, const member_range &range, u32 mode,
                                        lreq_type request_type)
{
    const u8 drive = static_cast<u8>(read->actual_drive);
    if (!drive_params[drive].drive_present)
        return BKGND_IO_IMPOSSIBLE;
    if (drive == range.target)
        return BKGND_IO_TARGET_READ_ERROR;

    rebuild_set_read_error(drive);
    if ((request_type & RT_REBUILD) && mode == BKGND_MODE_GENERATE)
        mp_add(drive, MP_REBUILD_READ_ERRORS, 1);
    return BKGND_IO_SOURCE_READ_ERROR;
}

// Sets `*repeat` when recovery has asked for the whole operation again.
background_result run_once(logical_request *lreq, const member_range &range, source_finder find_sources, u32 mode,
                           lreq_type request_type, bool *repeat)
{
    *repeat = false;
    background_chain chain;
    if (!build_chain(range, find_sources, mode, request_type, lreq, &chain))
        return BKGND_IO_IMPOSSIBLE;

    schedule_chain(chain.first_read, 1, TAKE_LOCK);
    suspend_until_complete();

    background_result result = BKGND_IO_OK;
    for (const preq_struct *read = chain.first_read; read; read = read->next_request) {
        if (!status_succeeded(read->driver_status)) {
            *repeat |= read->driver_status.has(STATUS_RETRY);
            result |= result_of_failed_read(read, range, mode, request_type);
        }
    }
    if (result == BKGND_IO_OK && !status_succeeded(chain.final_request->driver_status))
        result = mode == BKGND_MODE_GENERATE ? BKGND_IO_WRITE_ERROR : BKGND_IO_INCONSISTENT;

    release(lreq, chain);
    return result & BKGND_IO_IMPOSSIBLE ? BKGND_IO_IMPOSSIBLE : result;
}

void report_to_scan(u8 unit, bool clean, bool failed)
{
    scan_entry &scan = sa.unit[unit];
    if (clean)
        ++scan.good_operations;
    else
        scan.good_operations = 0;
    if (!clean || failed)
        scan.retry_blocking = true;
    handle_completing_non_blocking_surface_io(unit);
}

callback_result surface_io_complete(logical_request *lreq, void *context, request_status status)
{
    const background_chain chain = *static_cast<background_chain *>(context);
    __mem_free(MEM_LPRAM, context);
    lreq->callback = nullptr;
    lreq->private_data = nullptr;

    bool failed = !status_succeeded(chain.final_request->driver_status);
    for (const preq_struct *read = chain.first_read; read; read = read->next_request)
        failed |= !status_succeeded(read->driver_status);

    release(lreq, chain);
    report_to_scan(lreq->unit, status == STATUS_GOOD, failed);
    return CALLBACK_FREE;
}

}  // namespace

background_result run_background_io(const member_range &range, source_finder find_sources, u32 mode,
                                    lreq_type request_type)
{
    assert_in_task(TASK_BKGND);
    logical_request *lreq = alloc_logical_request();
    lreq->wake_id = static_cast<u16>(current_task_id());

    bool repeat;
    background_result result = run_once(lreq, range, find_sources, mode, request_type, &repeat);
    for (u32 retries = LOGICAL_RETRIES, single_retries = 1; repeat;) {
        u32 &allowance = lreq->status & STATUS_ONE_RETRY ? single_retries : retries;
        if (allowance-- == 0)
            break;
        result = run_once(lreq, range, find_sources, mode, request_type | RT_REPEATED, &repeat);
    }

    free_logical_request(lreq);
    return result;
}

background_result start_surface_io(const member_range &range, source_finder find_sources, u32 mode)
{
    logical_request *lreq = alloc_logical_request();
    background_chain chain;
    if (!build_chain(range, find_sources, mode, RT_SURFACE_ANALYSIS, lreq, &chain)) {
        free_logical_request(lreq);
        report_to_scan(range.unit, false, true);
        return BKGND_IO_IMPOSSIBLE;
    }

    auto *context = mem_alloc_zeroed<background_chain>(MEM_LPRAM, MEM_WAIT);
    *context = chain;
    lreq->retry_count = 0;
    lreq->private_data = context;
    lreq->callback = surface_io_complete;
    schedule_chain(chain.first_read, 1, TAKE_LOCK);
    return BKGND_IO_OK;
}

void surface_note_unreadable(unsigned unit, u64 block, u32 count)
{
    logical_data *volume = unit_cfg(unit);
    if (volume->volume_state != VOL_OK)
        return;
    volume->surface.flags |= SURFACE_UNREADABLE_BLOCKS | SURFACE_UNREADABLE_THIS_PASS;
    if (!(sa.unit[unit].flags_at_start & SURFACE_UNREADABLE_BLOCKS))
        log_block_event(EVENT_SURFACE_UNREADABLE, unit, block, count);
}

}  // namespace tarvo
