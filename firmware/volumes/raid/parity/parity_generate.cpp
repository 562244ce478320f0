// One range of one member, made from the others or checked against them.
#include "firmware/volumes/raid/parity/parity_generate.h"

#include "firmware/records/requests/request_type.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/copy_compare.h"

namespace tarvo {

namespace {

bool find_sources(const member_range &range, u32 mode, source_list *sources)
{
    const logical_data *ld = range.ld;
    sources->group = map_drive_to_parity_group(range.target, ld).group;
    if (sources->group == NO_PARITY_GROUP)
        return false;

    sources->lock_count = range.count;
    sources->lock_block = lock_range_of_drive_blocks(ld, range.target, range.block, &sources->lock_count);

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
        sources->add(member, drive);
    }
    return target_seen;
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

background_result generate_or_check_parity(const member_range &range, u32 mode, lreq_type request_type)
{
    assert_in_task(TASK_BKGND);
    return run_background_io(range, find_sources, mode, request_type);
}

background_result generate_or_check_parity_non_blocking(const member_range &range, u32 mode)
{
    return start_surface_io(range, find_sources, mode);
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

background_result rebuild_iteration_parity(const member_range &range, u32 mode)
{
    const bool has_source = range.source != REBUILD_NO_DRIVE;
    if (has_source) {
        // Copy whatever the source can read. In a row that a power cut has torn, the other members would give wrong
        // data. So they stand in only for the very blocks that can't be copied, which the rebuild finds by going
        // through the range singly.
        const background_result result = rebuild_by_copy(range, mode);
        if (result != BKGND_IO_SOURCE_READ_ERROR || range.count > 1)
            return result;
    }

    const background_result result = generate_or_check_parity(range, mode, RT_REBUILD);

    // The copy from `range.source` has failed, and the parity can't stand in for it. Report the read error, after
    // which the rebuild goes on, and not BKGND_IO_IMPOSSIBLE, which would end it.
    if (result == BKGND_IO_IMPOSSIBLE && has_source && range.ld->volume_state == VOL_REBUILDING)
        return BKGND_IO_SOURCE_READ_ERROR;
    return result;
}

}  // namespace tarvo
