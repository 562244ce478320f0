// One range of one member, made from the others or checked against them.
#include "firmware/raid/common/parity_generate.h"

#include "firmware/bkgnd/rebuild.h"
#include "firmware/bkgnd/surface.h"
#include "firmware/bmic/drive_statistics.h"
#include "firmware/bmic/opcodes.h"
#include "firmware/core/physical_request.h"
#include "firmware/core/request_core.h"
#include "firmware/drive/common/drive_parms.h"
#include "firmware/raid/common/copy_compare.h"
#include "firmware/raid/common/geometry.h"
#include "firmware/raid/common/mapping.h"
#include "firmware/raid/common/parity_segment.h"
#include "firmware/resource/logical_pool.h"
#include "firmware/resource/memory.h"
#include "firmware/resource/physical_pool.h"
#include "firmware/resource/xrram.h"
#include "firmware/ris/ris.h"
#include "firmware/tasks/task_table.h"

namespace tarvo {

namespace {

constexpr lock_policy TAKE_LOCK = {.check = true, .take = true};

// The members to read, and the drive that serves each.
struct source_list {
    u32 group;
    u32 count;
    u8 member[MAX_DRIVES];
    u8 drive[MAX_DRIVES];
};

// The reads are XORed into the buffer of the final request, which writes it or checks that it is zero. As internal
// commands they outlive their completion, and are freed here.
struct parity_operation {
    preq_struct *first_read;
    preq_struct *final_request;
    xrram_desc *buffer_index;
};

// False when the operation cannot be done.
bool find_sources(const parity_range &range, u32 mode, u32 request_type, source_list *sources)
{
    const logical_data *ld = range.ld;
    sources->group = map_drive_to_parity_group(range.target, ld).group;
    sources->count = 0;
    if (sources->group == NO_PARITY_GROUP)
        return false;
    if ((request_type & RT_REBUILD) && ld->drive_state[range.target] != MEMBER_REBUILD)
        return false;

    const u32 first_index = range.second_half ? ld->physical_drive_count / 2u : 0;
    bool target_seen = false;
    for (u32 index = first_index; index <= first_index + ld->primary_drive_count; index++) {
        const u8 member = group_member(ld, sources->group, index);
        const bool is_target = member == range.target || ld->spare_map[member] == range.target;
        target_seen |= is_target;
        if (is_target && mode == BKGND_MODE_GENERATE)
            continue;

        const u8 drive = is_target ? range.target : readable_drive(ld, member);
        if (drive == NO_READABLE_DRIVE)
            return false;
        sources->member[sources->count] = member;
        sources->drive[sources->count++] = drive;
    }
    return target_seen;
}

preq_struct *new_internal_request(logical_request *request, const parity_range &range, u32 group, u8 command)
{
    const logical_data *ld = range.ld;
    const u32 strip_offset = (range.block - ld->offset_to_data) & (ld->distribution_factor - 1u);

    preq_struct *preq = new_drive_request(request);
    preq->originator_code = ORIG_INTERNAL_COMMAND;
    preq->parity_group_number = static_cast<u8>(group);
    preq->block = range.block;
    preq->stripe = request->block;
    preq->stripe_length = rows_spanned_blocks(ld, strip_offset, range.count);
    build_cdb(command, preq, range.block, range.count, 0);
    return preq;
}

u8 final_operation_of(u32 mode)
{
    if (mode == BKGND_MODE_GENERATE)
        return DISK_OPERATION;
    return mode == BKGND_MODE_FIND_MISMATCH ? ZERO_CHECK_OPERATION_FIND_MM : ZERO_CHECK_OPERATION;
}

// False, with nothing built, when the operation cannot be done.
bool generate_or_check_parity_build_ios(const parity_range &range, u32 mode, u32 request_type, logical_request *request,
                                        parity_operation *operation)
{
    source_list sources;
    if (!find_sources(range, mode, request_type, &sources))
        return false;

    request->unit = range.unit;
    request->volume = range.ld;
    request->status = STATUS_GOOD;
    request->request_type = request_type;
    request->physical_count = sources.count + 1;
    request->block =
        map_physical_block_to_stripe_logical_block(range.block, range.ld) + sources.group * range.ld->blocks_per_row;

    preq_struct *final_request = new_internal_request(request, range, sources.group, BMIC_WRITE);
    u8 *result = XRRAM_Alloc(range.count, &operation->buffer_index);
    describe_buffer(final_request, result, range.count);
    final_request->operation_type = final_operation_of(mode);
    final_request->actual_drive = final_request->drive = range.target;
    final_request->sequence = final_request;
    final_request->sequence_count = sources.count;
    operation->final_request = final_request;

    preq_struct **link = &operation->first_read;
    for (u32 i = 0; i < sources.count; i++) {
        preq_struct *read = *link = new_internal_request(request, range, sources.group, BMIC_READ);
        give_own_buffer(read, range.count);
        read->drive = sources.member[i];
        read->actual_drive = sources.drive[i];
        read->sequence = final_request;
        read->xor_read = 1;
        read->parity_buffer_address = address_of(result);
        sa.drive_block[sources.drive[i]] = range.block;
        link = &read->next_request;
    }
    zero_xor_target(operation->first_read, result, range.count);
    return true;
}

void release(logical_request *request, const parity_operation &operation)
{
    XRRAM_Free(operation.buffer_index);
    for (preq_struct *read = operation.first_read, *next; read; read = next) {
        next = read->next_request;
        free_physical_request(read);
    }
    free_physical_request(operation.final_request);
    finished_with_physical(request);
}

u32 result_of_failed_read(const preq_struct *read, const parity_range &range, u32 mode, u32 request_type)
{
    const u8 drive = static_cast<u8>(read->actual_drive);
    if (!drive_params[drive].drive_present)
        return BKGND_IO_IMPOSSIBLE;
    if (drive == range.target)
        return BKGND_IO_TARGET_READ_ERROR;

    rebuild_set_read_error(drive);
    if (request_type == RT_REBUILD && mode == BKGND_MODE_GENERATE)
        mp_add(drive, MP_REBUILD_READ_ERRORS, 1);
    return BKGND_IO_SOURCE_READ_ERROR;
}

// Sets `*repeat` when recovery has asked for the whole operation again.
u32 run_once(logical_request *request, const parity_range &range, u32 mode, u32 request_type, bool *repeat)
{
    *repeat = false;
    parity_operation operation;
    if (!generate_or_check_parity_build_ios(range, mode, request_type, request, &operation))
        return BKGND_IO_IMPOSSIBLE;

    schedule_chain(operation.first_read, 1, TAKE_LOCK);
    suspend_until_complete();

    u32 result = BKGND_IO_OK;
    for (const preq_struct *read = operation.first_read; read; read = read->next_request) {
        if (!status_succeeded(read->driver_status)) {
            *repeat |= (read->driver_status & STATUS_RETRY) != 0;
            result |= result_of_failed_read(read, range, mode, request_type);
        }
    }
    if (result == BKGND_IO_OK && !status_succeeded(operation.final_request->driver_status))
        result = mode == BKGND_MODE_GENERATE ? BKGND_IO_WRITE_ERROR : BKGND_IO_INCONSISTENT;

    release(request, operation);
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

int generate_or_check_parity_callback(logical_request *request, void *context, u8 status)
{
    const parity_operation operation = *static_cast<parity_operation *>(context);
    __mem_free(MEM_LPRAM, context);
    request->callback = nullptr;
    request->private_data = nullptr;

    bool failed = !status_succeeded(operation.final_request->driver_status);
    for (const preq_struct *read = operation.first_read; read; read = read->next_request)
        failed |= !status_succeeded(read->driver_status);

    release(request, operation);
    report_to_scan(request->unit, status == STATUS_GOOD, failed);
    return CALLBACK_FREE;
}

// Offers each member in turn, with its spare, to `choose`, until that has entered a drive to rebuild.
template <typename Choose>
bool search_members(const logical_data *ld, Choose choose)
{
    for (u32 slot = 0; slot < ld->physical_drive_count; slot++) {
        rp.member_drive = ld->drive_map[slot];
        rp.spare_entry = ld->spare_map[rp.member_drive];
        rp.spare_copy = false;
        if (choose(rp.member_drive, rp.spare_entry))
            return true;
    }
    return false;
}

bool choose_spare(u8 member, u8 spare, u8 source)
{
    if (!rebuildable_replacement(spare))
        return false;
    rp.drive_rebuilding = spare;
    rp.source_drive = source;
    rp.spare_copy = true;
    rp.replaced_drive = member;
    return true;
}

}  // namespace

u32 generate_or_check_parity(const parity_range &range, u32 mode, u32 request_type)
{
    logical_request *request = alloc_logical_request();
    request->wake_id = current_task_id();

    bool repeat;
    u32 result = run_once(request, range, mode, request_type, &repeat);
    for (u32 retries = LOGICAL_RETRIES, single_retries = 1; repeat;) {
        u32 &allowance = request->status & STATUS_ONE_RETRY ? single_retries : retries;
        if (allowance-- == 0)
            break;
        result = run_once(request, range, mode, request_type | RT_BACKGROUND, &repeat);
    }

    free_logical_request(request);
    return result;
}

u32 generate_or_check_parity_non_blocking(const parity_range &range, u32 mode)
{
    logical_request *request = alloc_logical_request();
    parity_operation operation;
    if (!generate_or_check_parity_build_ios(range, mode, RT_SURFACE_ANALYSIS, request, &operation)) {
        free_logical_request(request);
        report_to_scan(range.unit, false, true);
        return BKGND_IO_IMPOSSIBLE;
    }

    auto *context = mem_alloc_zeroed<parity_operation>(MEM_LPRAM, MEM_WAIT);
    *context = operation;
    request->retry_count = 0;
    request->private_data = context;
    request->callback = generate_or_check_parity_callback;
    schedule_chain(operation.first_read, 1, TAKE_LOCK);
    return BKGND_IO_OK;
}

void rebuild_init_parity(logical_data *ld)
{
    rp.source_drive = REBUILD_NO_DRIVE;

    const auto restores_member = [ld](u8 member, u8 spare) {
        if (!rebuildable_replacement(member))
            return ld->drive_state[member] == MEMBER_FAILED && choose_spare(member, spare, REBUILD_NO_DRIVE);
        rp.drive_rebuilding = member;
        if (spare != member && ld->drive_state[spare] == MEMBER_OK)
            rp.source_drive = spare;
        return true;
    };
    const auto copies_working_member = [](u8 member, u8 spare) { return choose_spare(member, spare, member); };

    if (!search_members(ld, restores_member) && !search_members(ld, copies_working_member))
        rp.drive_rebuilding = REBUILD_NO_DRIVE;
}

u32 rebuild_iteration_parity()
{
    logical_data *ld = rp_logical;
    const bool has_source = rp.source_drive != REBUILD_NO_DRIVE;
    if (has_source) {
        const u32 result = copy_or_compare_drives(rp.unit, rp.drive_rebuilding, rp.source_drive, rp.large_current_block,
                                                  rp.iteration_block_count, ld, rp.compare_mode, RT_REBUILD);
        if (result != BKGND_IO_SOURCE_READ_ERROR)
            return result;
    }

    const u32 result = generate_or_check_parity(
        {rp.unit, ld, rp.drive_rebuilding, false, rp.large_current_block, rp.iteration_block_count}, rp.compare_mode,
        RT_REBUILD);

    // Parity was only the second way. Without it the source's read error stands, and the rebuild can go on.
    if (result == BKGND_IO_IMPOSSIBLE && has_source && ld->volume_state == VOL_REBUILDING)
        return BKGND_IO_SOURCE_READ_ERROR;
    return result;
}

}  // namespace tarvo
