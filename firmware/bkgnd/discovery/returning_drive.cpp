// What the record on a drive that is plugged in tells of its past in the volumes.
//
// Tests: tests/outside/configuration/accepted_disks_test.cpp and tests/outside/drives/hot_plug_test.cpp.
#include "firmware/bkgnd/discovery/returning_drive.h"

#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/cache/data_owners.h"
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
#include "firmware/volumes/ris/ris_format.h"

namespace tarvo {
namespace {

// What the disk had of a layout under its index belongs to another place than the drive's.
bool is_out_of_place(const logical_data &own, unsigned index, const logical_data &live, unsigned drive)
{
    const unsigned part = part_of_data(own, index);
    return part != NO_DRIVE && part != part_of_data(live, drive);
}

bool read_record(unsigned drive, ris *copy, preq_struct *preq, logical_request *lreq)
{
    for (const u32 place : {METADATA_RIS, METADATA_RIS_SECOND_COPY})
        if (status_succeeded(metadata_read_wait(drive, place, RIS_STORED_BYTES, copy, preq, lreq)) &&
            ris_valid(copy, drive) == RIS_VALID)
            return copy->header.drive_id < MAX_DRIVES;
    return false;
}

// The drive has been written without the failed unit's others. Those may have been written since, too.
bool was_used_apart(unsigned unit, const ris *copy)
{
    const logical_data &live = *unit_cfg(unit);
    const volume_account own = find_volume(copy, live);
    if (!own || know_same_data(own.layout(), live))
        return false;
    const unsigned index = copy->header.drive_id;
    const bool had_data = (good_indexes(own) & drive_bit(index)) || waited_for_host(own.layout(), index);
    const descent ages = compare_ages(own.layout(), live);
    return had_data &&
           (ages == descent::parted || (ages == descent::later && own.layout().writing != live.writing_cut_off));
}

}  // namespace

returning_drive examine_record(unsigned drive, preq_struct *preq, logical_request *lreq)
{
    returning_drive it{.drive = drive};
    const owned_buffer buffer = SHRAM_buffer(sizeof(ris), MEM_NO_WAIT);
    auto &copy = buffer.as<ris>();
    const bool has_record = buffer && read_record(drive, &copy, preq, lreq);
    for (unsigned unit : units_in_use()) {
        interrupts_off lock;
        const logical_data &live = *unit_cfg(unit);
        if (live.volume_state != VOL_FAILED)
            continue;
        const volume_account own = find_volume(has_record ? &copy : nullptr, live);
        note_fit(unit, drive, own ? fit_with_cache(unit, own.layout(), copy.array_config.save_count) : data_fit::fits);
        if (own)
            it.holds[unit] = age_by_record(drive, unit, &copy, copy.header.drive_id);
    }
    return it;
}

data_age age_by_record(unsigned drive, unsigned unit, const ris *copy, unsigned index)
{
    const logical_data &live = *unit_cfg(unit);
    const volume_account own = find_volume(copy, live);
    const unsigned part = part_of_data(live, drive);
    if (!own || part == NO_DRIVE || part_of_data(own.layout(), index) != part)
        return AGE_UNKNOWN;

    // The cache module may know of writes that the drive has missed, although its own record doesn't.
    const data_age age = age_of_member(own.layout(), index, live);
    const bool had_left = drives_with_fit(unit, data_fit::left_before) & drive_bit(drive);
    return had_left && age != AGE_UNKNOWN && age != AGE_OLD ? static_cast<data_age>(age + 1) : age;
}

bool is_misplaced_member(unsigned drive, unsigned unit, const ris *copy, unsigned index)
{
    const volume_account own = find_volume(copy, *unit_cfg(unit));
    if (!own)
        return false;
    const bool is_good = good_indexes(own) & drive_bit(index);  // of either layout
    const data_age age =
        is_good ? age_of_data(own.layout(), *unit_cfg(unit)) : age_of_member(own.layout(), index, *unit_cfg(unit));
    if (age != AGE_LATEST)
        return false;

    // The copy has an expansion of the unit that the live record hasn't, so their layouts can't be compared.
    const ris_array &array = copy->array_config;
    const bool was_queued = queued_for_expansion(copy, own.unit), is_queued = queued_for_expansion(global_ris, unit);
    if (was_queued && !is_queued)
        return false;

    // All data is in the old layout until the expansion starts.
    const bool half_moved = was_queued && array.expand_stuff.in_progress && array.expand_stuff.queue[0] == own.unit;
    const logical_data &old_layout = was_queued ? array.logical[own.unit].old_cfg : own.layout();
    return is_out_of_place(old_layout, index, is_queued ? *unit_old_cfg(unit) : *unit_cfg(unit), drive) ||
           (half_moved && is_out_of_place(own.layout(), index, *unit_cfg(unit), drive));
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

u64 units_that_miss(unsigned drive, preq_struct *preq, logical_request *lreq)
{
    const owned_buffer buffer = SHRAM_buffer(sizeof(ris), MEM_NO_WAIT);
    auto &copy = buffer.as<ris>();
    u64 units = 0;
    if (!buffer || !read_record(drive, &copy, preq, lreq))
        return units;
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->volume_state == VOL_FAILED &&
            (is_misplaced_member(drive, unit, &copy, copy.header.drive_id) || was_used_apart(unit, &copy)))
            units |= unit_bit(unit);
    return units;
}

}  // namespace tarvo
