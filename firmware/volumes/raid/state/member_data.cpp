// Which drives hold a volume's data, when that can't be told from the members' states alone.
//
// A drive that is MEMBER_OK has everything, unless its bit in `replaced_marked_ok_map` says that it was only taken for
// good: as long as that stands, the volume is VOL_FAILED and the host has to accept it. Which data such a drive has is
// one value in `sldd`, its `data_age`. One that was needed when it left has the latest, because the volume has taken no
// write without it. One that comes back tells of itself. A blank disk, and one that was being rebuilt, has none.
//
// The host's word takes the latest data that is there, and nothing new or half rebuilt as long as a drive that is only
// absent has later. Drives in `catching_up` lack no more than they have failed to flush, and come next to the latest.
//
// Tests: tests/outside/failures/drive_failure_test.cpp, passing_disk_faults_test.cpp and rebuild_test.cpp,
// tests/outside/drives/hot_plug_test.cpp, tests/inside/volumes/member_data_test.cpp.
#include "firmware/volumes/raid/state/member_data.h"

#include "firmware/bkgnd/hooks.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// Members, and spares that stand in for them. Some may only have been taken for good.
u32 good_members(const logical_data *volume)
{
    return drives_where(
        [volume](unsigned drive) { return drive_in_layout(volume, drive) && volume->drive_state[drive] == MEMBER_OK; });
}

// There or absent.
u32 drives_holding(unsigned unit, unsigned oldest)
{
    return drives_where([=](unsigned drive) {
        const unsigned age = sldd[unit].held[drive];
        return age != AGE_UNKNOWN && age <= oldest;
    });
}

// The drives from which the host may have a failed unit back, or none. An older one is taken only for a part of the
// data that no later one has, because copies must be of one age. None is taken beside one that has come with later data
// than any that the start has found: only another start can compare them.
u32 drives_to_accept(unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    if (drives_left_alone & sldd[unit].awaits_start_with)
        return 0;
    u32 enough = drives_with_data(volume);
    const bool is_lost = !can_be_served_from(*volume, enough | drives_holding_latest(unit));

    const auto add = [&](u32 drives) {
        u32 parts = 0;
        for (unsigned drive : bits_in(enough))
            parts |= drive_bit(part_of_data(*volume, drive));
        if (!can_be_served_from(*volume, enough))
            for (unsigned drive : bits_in(drives & good_members(volume)))
                if (!(parts & drive_bit(part_of_data(*volume, drive))))
                    enough |= drive_bit(drive);
    };
    for (unsigned age = AGE_LATEST; age <= AGE_OLD; age++) {
        add(drives_where([=](unsigned drive) { return sldd[unit].held[drive] == age; }));
        if (age == AGE_LATEST)
            add(sldd[unit].catching_up);
    }
    if (is_lost)
        add(~0u);
    return can_be_served_from(*volume, enough) ? enough : 0;
}

u32 behind(unsigned unit)
{
    return sldd[unit].catching_up &
           drives_where([unit](unsigned drive) { return unit_cfg(unit)->drive_state[drive] == MEMBER_REBUILD; });
}

// Parity that has yet to be initialised knows nothing of blocks that were written before.
bool others_have_data_of(unsigned unit, unsigned drive)
{
    const logical_data *volume = unit_cfg(unit);
    return !expand_pending(unit) && (!has_parity(volume) || volume->surface.flags.has(SURFACE_INIT_COMPLETE)) &&
           can_be_served_from(*volume, drives_with_data(volume) & ~drive_bit(drive));
}

// A member has failed a flush, so it may lack blocks that the others have. It is rebuilt at once, and nothing is lost
// unless another fails before that has ended.
void catch_up(unsigned unit, unsigned drive)
{
    sldd[unit].catching_up |= drive_bit(drive);
    unit_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);
    require_save_before_writes(unit);
    update_logical_unit_state(unit);
    rebuild_needed = 1;
}

// The volume is losing the data from which the drives in `behind` could have been rebuilt. They lack few blocks, so the
// host may accept them, unless the drive that is leaving comes back. The volume fails first, or a read could be served
// from them.
void offer_drives_behind(unsigned unit)
{
    logical_data *volume = unit_cfg(unit);
    change_volume_state(unit, VOL_FAILED);
    for (unsigned drive : bits_in(behind(unit))) {
        volume->set_member_state(drive, MEMBER_OK);
        volume->replaced_marked_ok_map.add(drive);
    }
    surface_reinitialize(volume);
}

}  // namespace

u32 drives_with_data(const logical_data *volume)
{
    return good_members(volume) & ~volume->replaced_marked_ok_map.mask();
}

u32 drives_holding_latest(unsigned unit)
{
    return drives_holding(unit, AGE_LATEST);
}

u32 drives_with_older_data(unsigned unit)
{
    const u32 enough = drives_to_accept(unit);
    const u32 only_taken_for_good = unit_cfg(unit)->replaced_marked_ok_map.mask() & ~sldd[unit].catching_up;
    const u32 older = (drives_holding(unit, AGE_OLD) | only_taken_for_good) & ~drives_holding_latest(unit);
    return enough != 0 && !(enough & older) ? 0 : older;
}

void note_departure(unsigned unit, unsigned drive)
{
    assert_interrupts_off();
    sldd[unit].catching_up &= ~drive_bit(drive);
    logical_data *volume = unit_cfg(unit);
    const u32 good = drives_with_data(volume), others = good & ~drive_bit(drive);
    if (!(good & drive_bit(drive)) || can_be_served_from(*volume, others))
        return;
    sldd[unit].held[drive] = AGE_LATEST;
    if (can_be_served_from(*volume, others | behind(unit)))
        offer_drives_behind(unit);
}

member_state_code state_on_return(unsigned unit, unsigned drive, data_age holds)
{
    assert_interrupts_off();
    sldd[unit].held[drive] = unit_cfg(unit)->volume_state == VOL_FAILED ? holds : AGE_UNKNOWN;
    if (!(drives_holding_latest(unit) & drive_bit(drive)))
        return MEMBER_REBUILD;
    unit_cfg(unit)->replaced_marked_ok_map.add(drive);
    return MEMBER_OK;
}

void forget_returned_drives(unsigned unit)
{
    for (shared<u8> &age : sldd[unit].held)
        age = AGE_UNKNOWN;

    // A drive that was accepted is as good as the volume from now on.
    sldd[unit].catching_up &= ~good_members(unit_cfg(unit));
}

bool drives_are_known_to_suffice(unsigned unit)
{
    assert_interrupts_off();
    const logical_data *volume = unit_cfg(unit), *before = unit_old_cfg(unit);
    const u32 current = drives_with_data(volume) | (good_members(volume) & drives_holding_latest(unit));
    return can_be_served_from(*volume, current) &&
           (!expand_pending(unit) || can_be_served_from(*before, drives_with_data(before)));
}

bool can_be_accepted(unsigned unit)
{
    assert_interrupts_off();
    return drives_to_accept(unit) != 0;
}

void keep_outdated_drives_out(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    const u32 enough = drives_to_accept(unit);
    unsigned oldest = AGE_LATEST;
    for (unsigned drive : bits_in(enough & ~drives_with_data(volume))) {
        const unsigned age = sldd[unit].held[drive];
        oldest = std::max(oldest, age == AGE_UNKNOWN ? unsigned{AGE_OLD} : age);
    }
    give_up_ages(volume, oldest - AGE_LATEST);
    for (unsigned drive : bits_in(~enough))
        volume->set_member_state(drive, MEMBER_FAILED);
}

bool is_on_offer(unsigned unit, unsigned drive)
{
    return unit_cfg(unit)->volume_state == VOL_FAILED && (drives_holding_latest(unit) & drive_bit(drive));
}

void offer_drives_with_latest_data(unsigned unit)
{
    interrupts_off lock;
    logical_data *volume = unit_cfg(unit);
    for (unsigned drive : bits_in(drives_holding_latest(unit)))
        if (volume->drive_state[drive] != MEMBER_OK) {
            volume->set_member_state(drive, MEMBER_OK);
            volume->replaced_marked_ok_map.add(drive);
        }
}

void store_data_ages(ris *image)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        logical_data &stored = image->array_config.logical[unit].cfg;
        for (unsigned drive : bits_in(stored.replaced_marked_ok_map.mask()))
            stored.set_member_state(drive, MEMBER_REBUILD);
        const u32 others = ~drives_with_data(&stored);
        stored.catching_up_map.assign(others & (drives_holding_latest(unit) | sldd[unit].catching_up));
        stored.old_image_map.assign(others & drives_holding(unit, AGE_OLD));
    }
}

void recall_drives_behind(unsigned unit, u32 unchanged)
{
    interrupts_off lock;
    logical_data *volume = unit_cfg(unit);
    sldd[unit].catching_up |= unchanged & volume->catching_up_map.mask();
    volume->catching_up_map.clear();
    volume->old_image_map.clear();
}

void note_lost_writes(unsigned drive)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        const auto is_good_member = [drive](const logical_data &layout) {
            return layout.drive_state[drive] == MEMBER_OK;
        };
        if (!is_good_member(*unit_cfg(unit)) && !(expand_pending(unit) && is_good_member(*unit_old_cfg(unit))))
            continue;

        save_ris_needed = true;
        if (others_have_data_of(unit, drive)) {
            catch_up(unit, drive);
        } else {
            sldd[unit].data_lost = 1;
            surface_reinitialize(unit_cfg(unit));  // the other copies, or the parity, may have it all the same
        }
    }
}

}  // namespace tarvo
