// Repairs an unreadable block: gets its data from redundancy, saves that, has the drive move the block, and writes the
// data back. A SATA drive moves a bad block by itself when it is written. Any other may return anything for a block
// that it has moved, so the record on the drives must name the saved data by then. If another task is saving, that can
// take until it has needed the Error task, so the repair is postponed.
#include "firmware/volumes/raid/recovery/remap.h"

#include <algorithm>
#include <cstring>

#include "firmware/drives/core/request_core.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/mapping.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/recovery/regen_reads.h"
#include "firmware/volumes/raid/recovery/regenerate.h"
#include "firmware/volumes/raid/recovery/retry.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u8 REASSIGN_LONG_LBA = 0x02;
constexpr u32 REASSIGN_HEADER_BYTES = 4;

ris_remap &journal()
{
    return global_ris->array_config.remap_data;
}

struct remap {
    u8 unit;
    logical_data *volume;
    unsigned drive;
    u8 parity_group;
    u64 first, last;  // the blocks that it may touch
    bool has_data;    // the failed request was a read; a write brings the blocks' data itself
    unsigned listed;

    // The drive has read the newest block after all, and moves none by itself. If it refuses to write that, it still
    // has the data, and perhaps nobody else does.
    bool still_there;

    // A drive with large physical blocks can't write part of one that it can't read: all of it is regenerated into
    // ure_recovery_phys_block_buffer, and on a mirror the part beside the failed request is locked.
    u64 physical_block;
    u32 physical_count;  // 0: not in use
    u16 extra_locks[2];
    unsigned extra_lock_count;
};

enum class reassignment { done, one_more_block, failed };

bool read_block(unsigned drive, u64 block)
{
    return !status_failed(regen_read_sector(drive, block, 0, 0));
}

bool lock_beside(remap &job, logical_request *owner, u64 begin, u64 end)
{
    if (begin >= end)
        return true;
    if (lock_stripe_unless_held(begin, static_cast<u32>(end - begin), job.unit, owner,
                                &job.extra_locks[job.extra_lock_count]))
        return false;
    job.extra_lock_count++;
    return true;
}

// The lock on a parity volume covers the whole row already.
bool lock_physical_block(remap &job, const preq_struct *failed, u64 start, u32 count)
{
    if (has_parity(job.volume))
        return true;
    const u64 begin = lock_range_of_drive_blocks(job.volume, job.drive, start, &count);
    const u64 end = begin + count;
    return lock_beside(job, failed->logical, begin, std::min(end, failed->stripe)) &&
           lock_beside(job, failed->logical, std::max(begin, failed->stripe + failed->stripe_length), end);
}

bool lies_in_one_strip(const logical_data *volume, u64 start, u32 count)
{
    const u64 offset = start - volume->offset_to_data;
    return volume->data_distribution_mode != DISTRIBUTION_DIRECT && start >= volume->offset_to_data &&
           offset + count <= volume->blocks_per_drive &&
           offset % volume->distribution_factor + count <= volume->distribution_factor;
}

// Puts what the drive can read of its physical block into the regenerated one. Where a power cut has torn the row, the
// others give something else.
void keep_readable_blocks(unsigned drive, u64 start, u32 count)
{
    const u32 begun = OS_time_get();
    for (u32 i = 0; i < count && OS_time_get() - begun <= QUICK_ANSWER_TICKS; i++)
        if (read_block(drive, start + i))
            std::memcpy(ure_recovery_phys_block_buffer + i * BLOCK_BYTES, recovery_buffer_address, BLOCK_BYTES);
}

bool regenerate_physical_block(remap &job, u64 block)
{
    const preq_struct *failed = active_recover_request;
    const unsigned shift = drive_params[job.drive].physical_block_size_shift_factor;
    if (!failed || shift == 0 || PHYSICAL_BLOCK_BUFFER_BLOCKS >> shift == 0 || job.listed != 1)
        return false;
    const u32 count = 1u << shift;
    const u64 start = block - block % count;
    if (!lies_in_one_strip(job.volume, start, count) || !lock_physical_block(job, failed, start, count))
        return false;

    preq_struct *preq = ure_physical_block_request;
    prepare_regen_read(preq, failed, job.drive);
    preq->logical = failed->logical;
    preq->drive = job.volume->drive_map[drive_from_physical_drive(job.drive, job.volume)];
    preq->retry_count = 0;
    build_cdb(SCSI_READ_10, preq, start, count, {});
    describe_buffer(preq, ure_recovery_phys_block_buffer, count);

    bool unused;
    raid_api[job.volume->fault_tolerance_mode].regenerate_request(preq, job.unit, job.volume, &unused);
    if (!status_succeeded(preq->driver_status)) {
        UART_Print(0, "FAILED: pblock regen request D%03u block=0x%lX bad_block=0x%lx count=%u status=%08X\n",
                   job.drive, start, block, count, preq->driver_status.bits);
        return false;
    }
    if (failed_quickly(failed))
        keep_readable_blocks(job.drive, start, count);
    std::memcpy(recovery_buffer_address, ure_recovery_phys_block_buffer + (block - start) * BLOCK_BYTES, BLOCK_BYTES);
    job.physical_block = start;
    job.physical_count = count;
    return true;
}

// Leaves the block's data in the recovery buffer.
bool obtain_data(remap &job, u64 block)
{
    if (read_block(job.drive, block)) {
        job.still_there = !has_scsi_command_set(job.drive);
        return true;
    }
    if (job.volume->fault_tolerance_mode >= RAID_API_LEVELS || drive_from_physical_drive(job.drive, job.volume) < 0)
        return false;
    const auto regen_sector = raid_api[job.volume->fault_tolerance_mode].regen_sector;
    const bool regenerated = regenerate_physical_block(job, block) ||
                             !status_failed(regen_sector(job.drive, block, job.parity_group, job.volume, nullptr));

    // If the volume has failed meanwhile, blank members may have been marked MEMBER_OK, and what was regenerated from
    // them is rubbish.
    return regenerated && job.volume->volume_state != VOL_FAILED;
}

bool save_newest_block(remap &job)
{
    const unsigned slot = job.listed - 1;
    if (!obtain_data(job, journal().saved_block[slot]) ||
        status_failed(metadata_write(job.drive, METADATA_REMAP_SLOTS + slot, BLOCK_BYTES, recovery_buffer_address,
                                     get_physical_from_logical(recover_logical), recover_logical, 0)))
        return false;
    {
        interrupts_off lock;
        journal().saved_count = static_cast<u16>(job.listed);
        if (has_scsi_command_set(job.drive))
            require_save_before_writes(job.unit);
    }
    save_ris();
    return true;
}

[[nodiscard]] request_status send_reassign_blocks(const remap &job)
{
    const bool long_lba = drive_params[job.drive].blocks > UINT32_MAX;
    const u32 entry_bytes = long_lba ? sizeof(u64) : sizeof(u32);
    u8 *list = recovery_non_xor_buffer;
    store_be32(list, job.listed * entry_bytes);
    for (unsigned i = 0; i < job.listed; i++) {
        u8 *entry = list + REASSIGN_HEADER_BYTES + i * entry_bytes;
        if (long_lba)
            store_be64(entry, journal().listed_block[i]);
        else
            store_be32(entry, static_cast<u32>(journal().listed_block[i]));
    }

    internal_cmd command = recovery_command(op::reassign_blocks(long_lba ? REASSIGN_LONG_LBA : 0), job.drive, 0, list,
                                            REASSIGN_HEADER_BYTES + job.listed * entry_bytes);
    return internal_retry(command);
}

// False when the list is full or has the block already.
bool list_block(remap &job, u64 block)
{
    interrupts_off lock;
    shared<u64> *blocks = journal().listed_block;
    if (job.listed == REMAP_SLOTS || std::find(blocks, blocks + job.listed, block) != blocks + job.listed)
        return false;

    journal().saved_block[job.listed] = job.has_data ? block : NO_BLOCK;
    unsigned place = job.listed++;
    for (; place > 0 && blocks[place - 1] > block; place--)
        blocks[place] = blocks[place - 1].get();
    blocks[place] = block;
    return true;
}

reassignment reassign(remap &job)
{
    if (!has_scsi_command_set(job.drive) || !status_failed(send_reassign_blocks(job)))
        return reassignment::done;

    // While it moves blocks the drive may come upon another bad one.
    const sense_info sense = get_sense_info(recover_physical);
    if (sense.key != SENSE_MEDIUM_ERROR || !remappable_media_error(sense.asc) || !sense.valid ||
        sense.information < job.first || sense.information > job.last)
        return reassignment::failed;
    delete_media_errors(job.drive, sense.information, 1);
    return list_block(job, sense.information) ? reassignment::one_more_block : reassignment::failed;
}

[[nodiscard]] request_status restore_slot(const remap &job, unsigned slot)
{
    const u64 block = journal().saved_block[slot];
    request_status status =
        metadata_read_wait(job.drive, METADATA_REMAP_SLOTS + slot, BLOCK_BYTES, recovery_buffer_address,
                           get_physical_from_logical(recover_logical), recover_logical);
    if (!status_failed(status))
        status = regen_write_sector(job.drive, block);
    if (!status_failed(status) || job.still_there)
        return STATUS_GOOD;
    return mark_bad_permanently(job.drive, block, 0, 0, recover_logical, recovery_non_xor_buffer);
}

// Writes the saved data back, or makes the block unreadable. Returns the worst status.
[[nodiscard]] request_status restore_reassigned_sectors(const remap &job)
{
    request_status worst = STATUS_GOOD;
    for (unsigned slot = 0; slot < journal().saved_count; slot++)
        if (journal().saved_block[slot] != NO_BLOCK)
            worst = worse_status(worst, restore_slot(job, slot));
    return worst;
}

[[nodiscard]] request_status write_back(const remap &job)
{
    if (job.physical_count == 0 || job.listed > 1)
        return restore_reassigned_sectors(job);
    return internal_retry(recovery_command(write_opcode(job.physical_block, job.physical_count), job.drive,
                                           job.physical_block, ure_recovery_phys_block_buffer,
                                           job.physical_count * BLOCK_BYTES));
}

remap_result give_up_block(const remap &job)
{
    const request_status status = restore_reassigned_sectors(job);
    mark_media_error_unfixable(job.drive, journal().saved_block[job.listed - 1]);
    return status_failed(status) ? REMAP_FAILED : REMAP_DATA_LOST;
}

// The newest block has not been moved yet. Those before it may have been.
remap_result postpone(const remap &job)
{
    {
        interrupts_off lock;
        journal().saved_count = static_cast<u16>(job.listed - 1);
    }
    return status_failed(restore_reassigned_sectors(job)) ? REMAP_FAILED : REMAP_POSTPONED;
}

// A drive with large physical blocks may refuse a write of a part of one that it can't read. So it gets the whole block
// before the write comes again. False when nobody has what lies beside the write.
bool restore_rest_of_physical_blocks(remap &job)
{
    const u64 count = u64{1} << drive_params[job.drive].physical_block_size_shift_factor;
    for (const u64 end : {job.first, job.last}) {
        const u64 start = end - end % count;
        const bool begins_before = start < job.first;
        if (!begins_before && start + count - 1 <= job.last)
            continue;
        if (read_block(job.drive, begins_before ? start : start + count - 1))
            continue;
        if (!regenerate_physical_block(job, end) || status_failed(write_back(job)))
            return false;
        job.physical_count = 0;
    }
    return true;
}

remap_result carry_out(remap &job)
{
    if (!job.has_data && !has_scsi_command_set(job.drive) && !restore_rest_of_physical_blocks(job))
        return REMAP_DATA_LOST;

    // `saved_count` is not 0 here only when `finish_remap` resumes after a restart. The drive may then have reassigned
    // the newest block already, so it is not read again: the copy that was saved is the good one.
    bool saved = journal().saved_count != 0;
    for (;; saved = false) {
        if (job.has_data && !saved && !save_newest_block(job))
            return give_up_block(job);
        if (job.has_data && !saved && has_scsi_command_set(job.drive) && required_save_pending(job.unit))
            return postpone(job);
        switch (reassign(job)) {
        case reassignment::done:
            return status_failed(write_back(job)) ? REMAP_FAILED : REMAP_DONE;
        case reassignment::failed:
            return REMAP_FAILED;
        case reassignment::one_more_block:
            break;
        }
    }
}

void close_journal()
{
    {
        interrupts_off lock;
        journal().in_progress = 0;

        // If the drives still had `in_progress` set at a power cut, the next start would restore the saved data over
        // whatever the host has written since.
        require_save_before_writes(journal().unit);
    }
    save_ris();
}

// The layout of the interrupted remap, or null when the journal can't be believed or the drive has left it.
logical_data *volume_of_interrupted_remap()
{
    const ris_remap &record = journal();
    if (record.unit >= MAX_UNITS || record.drive >= MAX_DRIVES || record.saved_count > REMAP_SLOTS ||
        !drive_params[record.drive].drive_present)
        return nullptr;
    if (record.uses_old_cfg)
        return drive_in_old_unit(record.drive, record.unit) ? unit_old_cfg(record.unit) : nullptr;
    return drive_in_unit(record.drive, record.unit) ? unit_cfg(record.unit) : nullptr;
}

}  // namespace

void begin_remap(unsigned unit, const logical_data *volume, unsigned drive, u64 block)
{
    assert_in_task(TASK_ERROR);
    interrupts_off lock;
    ris_remap &record = journal();
    record.unit = static_cast<u8>(unit);
    record.drive = static_cast<u8>(drive);
    record.uses_old_cfg = volume == unit_old_cfg(unit);
    record.listed_block[0] = block;
    record.saved_block[0] = block;
    record.saved_count = 0;
    record.in_progress = 1;
}

remap_result remap_listed_sectors(u8 opcode, u8 unit, logical_data *volume, u64 first, u64 last, u8 parity_group)
{
    remap job = {.unit = unit,
                 .volume = volume,
                 .drive = journal().drive,
                 .parity_group = parity_group,
                 .first = first,
                 .last = last,
                 .has_data = opcode == SCSI_READ_10 || opcode == SCSI_READ_16,
                 .listed = std::max<unsigned>(journal().saved_count, 1)};
    const remap_result result = carry_out(job);

    if (result == REMAP_DONE) {
        interrupts_off lock;
        journal().remapped_blocks[job.drive] += static_cast<u16>(job.listed);
    }
    close_journal();
    for (unsigned i = 0; i < job.extra_lock_count; i++)
        unlock_stripe(unit, job.extra_locks[i]);
    return result;
}

void finish_remap()
{
    logical_data *volume = volume_of_interrupted_remap();
    const unsigned drive = journal().drive;
    const u32 group = volume ? map_drive_to_parity_group(drive, volume).group : NO_PARITY_GROUP;
    if (group == NO_PARITY_GROUP) {
        close_journal();
        return;
    }

    const u64 last = volume->offset_to_data + volume->blocks_per_drive - 1;
    if (remap_listed_sectors(SCSI_READ_10, static_cast<u8>(journal().unit), volume, volume->offset_to_data, last,
                             static_cast<u8>(group)) == REMAP_FAILED) {
        mp_add(drive, MP_REMAP_FAILURES, 1);
        fail_drive(drive, recover_physical, FAIL_REMAP_AT_START);
    }
}

}  // namespace tarvo
