// Finds the volume that owns blocks of a drive, and keeps the host off them.
#include "firmware/volumes/raid/recovery/drive_range.h"

#include <algorithm>

#include "firmware/drives/core/stripe_lock.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/volumes/raid/recovery/retry.h"

namespace tarvo {

unsigned unit_holding(unsigned drive, block_range range)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (drive_in_unit(drive, unit) && !expand_pending(unit) &&
            overlapping_sectors(unit_cfg(unit), range.first, range.count))
            return unit;
    return NO_UNIT;
}

block_range first_strip_of(const logical_data *volume, block_range range)
{
    const u64 first = std::max(range.first, volume->offset_to_data);
    u64 end = std::min(range.first + range.count, volume->offset_to_data + volume->blocks_per_drive);
    if (const u32 strip = volume->distribution_factor)
        end = std::min(end, first + strip - (first - volume->offset_to_data) % strip);
    return {first, static_cast<u32>(end - first)};
}

// RAID 0 requests look at stripe locks only while their unit is `background_unit`, so it is that meanwhile.
locked_drive_range::locked_drive_range(unsigned unit, logical_data *volume, unsigned drive, block_range range)
    : unit_(static_cast<u8>(unit)), drive_(static_cast<u16>(drive)), range_(range),
      writes_take_no_lock_(!is_redundant(volume)), earlier_background_unit_(IoPathVars.background_unit.exchange(unit)),
      lreq_(alloc_logical_request())
{
    lreq_->unit = unit_;
    lreq_->volume = volume;
    lreq_->command = BMIC_READ;
    preq_struct *preq = get_physical_from_logical(lreq_);
    preq->stripe_length = range.count;
    preq->stripe = lock_range_of_drive_blocks(volume, drive, range.first, &preq->stripe_length);
    preq->unlock_count = 1;
    held_ = !lock_unlocked_stripe(preq, true, &lock_id_);
}

locked_drive_range::~locked_drive_range()
{
    if (held_)
        unlock_stripe(unit_, lock_id_);
    free_logical_request(lreq_);
    IoPathVars.background_unit = earlier_background_unit_;
}

// Writes to RAID 0 take no stripe lock, so one that began before ours was taken may still be under way, and the rewrite
// would put old data over it. There the drive has to be idle a tick later, and no write on its way to it.
bool locked_drive_range::may_rewrite() const
{
    if (!held_ || !writes_take_no_lock_)
        return held_;
    OS_sleep(1);
    interrupts_off lock;
    return pdd[drive_].pdd_queued == 0 && pdd[drive_].pdd_outstanding == 0 && IoPathVars.unit_io_count[unit_] == 0 &&
           cache.cache_volume[unit_].flush_reqs == 0;
}

bool locked_drive_range::read(u8 *buffer, lreq_type request_type) const
{
    return transfer(read_opcode(range_.first, range_.count), request_type, buffer);
}

bool locked_drive_range::write(u8 *buffer, lreq_type request_type) const
{
    return transfer(write_opcode(range_.first, range_.count), request_type, buffer);
}

preq_struct *locked_drive_range::physical() const
{
    return lreq_->physical;
}

bool locked_drive_range::transfer(u8 opcode, lreq_type request_type, u8 *buffer) const
{
    lreq_->request_type = request_type;
    return !status_failed(
        internal_command_wait({.op = internal_op(opcode).with(INTERNAL_KEEP_UNIT | INTERNAL_KEEP_REQUEST_TYPE),
                               .drive = drive_,
                               .buffer = buffer,
                               .block = range_.first,
                               .length = range_.count * BLOCK_BYTES,
                               .logical = lreq_,
                               .physical = physical()}));
}

}  // namespace tarvo
