// What the record on a drive that is plugged in tells of its past in the volumes.
#include "firmware/bkgnd/discovery/returning_drive.h"

#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/ris/last_copies.h"
#include "firmware/volumes/ris/ris_format.h"

namespace tarvo {
namespace {

// After a restart only the drives themselves know in which order they left the unit.
data_age age_in(unsigned unit, unsigned drive, const logical_data &own)
{
    interrupts_off lock;
    const logical_data &live = *unit_cfg(unit);
    if (memcmp(own.page_83_data, live.page_83_data, sizeof own.page_83_data) != 0 ||
        own.drive_state[drive] != MEMBER_OK || !drive_in_unit(drive, unit))
        return AGE_UNKNOWN;
    return age_of_data(own, live);
}

// What the disk had of a layout under its index belongs to another place than the drive's.
bool is_out_of_place(const logical_data &own, unsigned index, const logical_data &live, unsigned drive)
{
    const unsigned part = part_of_data(own, index);
    return part != ANY_DRIVE && part != part_of_data(live, drive);
}

bool read_record(unsigned drive, ris *copy, preq_struct *preq, logical_request *lreq)
{
    return status_succeeded(metadata_read_wait(drive, METADATA_RIS, sizeof *copy, copy, preq, lreq)) &&
           ris_valid(copy, drive) == RIS_VALID && copy->header.drive_id < MAX_DRIVES;
}

}  // namespace

returning_drive examine_record(unsigned drive, preq_struct *preq, logical_request *lreq, void *buffer)
{
    const auto read = [&](size_t first, u32 count) {
        const u32 block = METADATA_RIS + static_cast<u32>(first);
        return status_succeeded(metadata_read_wait(drive, block, count * BLOCK_BYTES, buffer, preq, lreq));
    };
    returning_drive it{.drive = drive};
    if (!read(0, 1))
        return it;
    it.as_it_left = holds_last_copy(drive, buffer);
    if (static_cast<const u8 *>(buffer)[offsetof(ris_header, drive_id)] != drive)
        return it;

    constexpr u32 LAYOUT_BLOCKS = div_round_up(sizeof(logical_data), BLOCK_BYTES) + 1;
    static_assert(LAYOUT_BLOCKS <= HOT_PLUG_BUFFER_SECTORS);
    for (unsigned unit : units_in_use()) {
        const size_t offset = offsetof(ris, array_config.logical) + unit * sizeof(logical) + offsetof(logical, cfg);
        if (unit_cfg(unit)->volume_state != VOL_FAILED || !read(offset / BLOCK_BYTES, LAYOUT_BLOCKS))
            continue;
        logical_data own;
        memcpy(static_cast<void *>(&own), static_cast<const u8 *>(buffer) + offset % BLOCK_BYTES, sizeof own);
        layout_to_memory_form(&own);
        it.holds[unit] = age_in(unit, drive, own);
    }
    return it;
}

bool is_misplaced_member(unsigned drive, unsigned unit, const ris *copy, unsigned index)
{
    const volume_account own = find_volume(copy, *unit_cfg(unit));
    if (!own || !(good_indexes(own) & drive_bit(index)))
        return false;

    // A layout that waits for its expansion tells nothing of one that doesn't.
    const ris_array &array = copy->array_config;
    const bool was_queued = queued_for_expansion(copy, own.unit), is_queued = queued_for_expansion(global_ris, unit);
    if (was_queued && !is_queued)
        return false;

    // All data is in the old layout until the expansion starts.
    const bool half_moved = was_queued && array.expand_stuff.in_progress && array.expand_stuff.queue[0] == own.unit;
    const logical_data &old_layout = was_queued ? array.logical[own.unit].old_cfg : own.layout();
    if (!is_out_of_place(old_layout, index, is_queued ? *unit_old_cfg(unit) : *unit_cfg(unit), drive) &&
        !(half_moved && is_out_of_place(own.layout(), index, *unit_cfg(unit), drive)))
        return false;
    const data_age age = age_of_data(own.layout(), *unit_cfg(unit));
    return age == AGE_LATEST || age == AGE_LATER;
}

u32 members_in_other_bays(unsigned unit)
{
    assert_may_wait_for_drives();
    const u32 candidates = drives_where([](unsigned drive) {
        const bool is_being_erased = pdd[drive].endless_outstanding != 0;
        return drive_params[drive].drive_present && drive_params[drive].disk_has_RIS_present &&
               is_device_raid_mode(drive) && !is_being_erased;
    });
    const sector_buffer buffer = XRRAM_buffer(RIS_BLOCKS);
    auto &copy = buffer.as<ris>();
    u32 members = 0;
    for (unsigned drive : bits_in(candidates)) {
        const pooled_logical lreq;
        if (read_record(drive, &copy, get_physical_from_logical(lreq), lreq) &&
            is_misplaced_member(drive, unit, &copy, copy.header.drive_id))
            members |= drive_bit(drive);
    }
    return members;
}

unsigned unit_that_misses(unsigned drive, preq_struct *preq, logical_request *lreq)
{
    const owned_buffer buffer = SHRAM_buffer(sizeof(ris), MEM_NO_WAIT);
    auto &copy = buffer.as<ris>();
    if (!buffer || !read_record(drive, &copy, preq, lreq))
        return ANY_UNIT;
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->volume_state == VOL_FAILED && is_misplaced_member(drive, unit, &copy, copy.header.drive_id))
            return unit;
    return ANY_UNIT;
}

}  // namespace tarvo
