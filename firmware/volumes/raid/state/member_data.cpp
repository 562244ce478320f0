// Which drives hold a volume's data, when that can't be told from the members' states alone.
//
// A drive that is MEMBER_OK has everything, unless its bit in `replaced_marked_ok_map` says that it was only taken for
// good: as long as that stands, the volume is VOL_FAILED and the host has to accept it. Which of those drives deserve
// it best is known from `sldd`. Those in `left_last` were needed when they left, so the volume has taken no write
// without them. `held` is what each that has come back tells of itself. And those in `catching_up` lack only what they
// have failed to flush.
//
// Tests: tests/outside/failures/drive_failure_test.cpp and rebuild_test.cpp, tests/outside/drives/hot_plug_test.cpp.
#include "firmware/volumes/raid/state/member_data.h"

#include <algorithm>

#include "firmware/bkgnd/hooks.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/dormant_volumes.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// Members, and spares that stand in for them. Some may only have been taken for good.
u32 good_members(const logical_data *volume)
{
    return drives_where(
        [volume](unsigned drive) { return drive_in_layout(volume, drive) && volume->drive_state[drive] == MEMBER_OK; });
}

u8 age_held(unsigned unit, unsigned drive)
{
    if (const u8 age = sldd[unit].held[drive]; age != AGE_UNKNOWN)
        return age;
    return sldd[unit].left_last & drive_bit(drive) ? AGE_LATEST : UINT8_MAX;
}

// The drives that have every write of a failed unit: its good members, and those in `left_last`, with which it stopped.
u32 drives_known_to_be_current(unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    return drives_with_data(volume) | (good_members(volume) & sldd[unit].left_last);
}

u32 drives_with_latest_data(unsigned unit, u32 drives)
{
    u8 latest = UINT8_MAX;
    for (unsigned drive : bits_in(drives))
        latest = std::min(latest, age_held(unit, drive));
    return drives & drives_where([=](unsigned drive) { return age_held(unit, drive) == latest; });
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
    return !expand_pending(unit) && !IoPathVars.abnormal_volume_state && valid_unit_state_for_io(volume) &&
           (!has_parity(volume) || volume->surface.flags.has(SURFACE_INIT_COMPLETE)) &&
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
    sldd[unit].media_exchanged = 1;
    surface_reinitialize(volume);
}

}  // namespace

u32 drives_with_data(const logical_data *volume)
{
    return good_members(volume) & ~volume->replaced_marked_ok_map.mask();
}

void note_departure(unsigned unit, unsigned drive)
{
    assert_interrupts_off();
    sldd[unit].catching_up &= ~drive_bit(drive);
    logical_data *volume = unit_cfg(unit);
    if (!drive_in_unit(drive, unit) || expand_pending(unit) || is_dormant(unit))
        return;

    const u32 good = drives_with_data(volume);
    const bool needed = volume->volume_state == VOL_FAILED || !can_be_served_from(*volume, good & ~drive_bit(drive));
    if (!(good & drive_bit(drive)) || !needed)
        return;
    sldd[unit].left_last |= drive_bit(drive);
    if (volume->volume_state != VOL_FAILED && can_be_served_from(*volume, (good & ~drive_bit(drive)) | behind(unit)))
        offer_drives_behind(unit);
}

member_state_code state_on_return(unsigned unit, unsigned drive, data_age holds)
{
    assert_interrupts_off();
    if (holds != AGE_DOUBTFUL)
        sldd[unit].left_last &= ~drive_bit(drive);
    const bool failed = unit_cfg(unit)->volume_state == VOL_FAILED;
    sldd[unit].held[drive] = failed ? holds : AGE_UNKNOWN;
    if (failed && (holds == AGE_LATEST || holds == AGE_LATER))
        sldd[unit].left_last |= drive_bit(drive);
    if (!(sldd[unit].left_last & drive_bit(drive)))
        return MEMBER_REBUILD;
    unit_cfg(unit)->replaced_marked_ok_map.add(drive);
    return MEMBER_OK;
}

void forget_returned_drives(unsigned unit)
{
    sldd[unit].left_last = 0;
    for (shared<u8> &age : sldd[unit].held)
        age = AGE_UNKNOWN;

    // A drive that was accepted is as good as the volume from now on.
    sldd[unit].catching_up &= ~good_members(unit_cfg(unit));
}

void mark_outdated_members(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    u32 believed = drives_with_data(volume);
    u32 doubtful = good_members(volume) & ~believed;
    while (doubtful != 0) {
        const u32 latest = drives_with_latest_data(unit, doubtful);
        const u32 outdated = latest & drives_where([&](unsigned it) { return adds_nothing(*volume, it, believed); });
        for (unsigned drive : bits_in(outdated)) {
            volume->set_member_state(drive, MEMBER_REBUILD);
            volume->replaced_marked_ok_map.remove(drive);
        }
        believed |= latest & ~outdated;
        doubtful &= ~latest;
    }
}

bool drives_are_known_to_suffice(unsigned unit)
{
    assert_interrupts_off();
    const logical_data *before = unit_old_cfg(unit);
    return can_be_served_from(*unit_cfg(unit), drives_known_to_be_current(unit)) &&
           (!expand_pending(unit) || can_be_served_from(*before, drives_with_data(before)));
}

void keep_outdated_drives_out(unsigned unit)
{
    assert_interrupts_off();
    logical_data *volume = unit_cfg(unit);
    if (volume->volume_state != VOL_FAILED)
        return;

    for (const u32 enough : {drives_known_to_be_current(unit) & ~sldd[unit].catching_up, good_members(volume)}) {
        if (!can_be_served_from(*volume, enough))
            continue;
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            if (drive_in_layout(volume, drive) && !(enough & drive_bit(drive)))
                volume->set_member_state(drive, MEMBER_FAILED);
        return;
    }
}

bool is_on_offer(unsigned unit, unsigned drive)
{
    const logical_data *volume = unit_cfg(unit);
    return volume->volume_state == VOL_FAILED && volume->drive_state[drive] == MEMBER_OK &&
           volume->replaced_marked_ok_map.has(drive) && age_held(unit, drive) <= AGE_LATEST;
}

void offer_drives_with_latest_data(unsigned unit)
{
    interrupts_off lock;
    logical_data *volume = unit_cfg(unit);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const auto held = static_cast<data_age>(sldd[unit].held[drive].get());
        if (drive_in_layout(volume, drive) && volume->drive_state[drive] != MEMBER_OK &&
            (held == AGE_LATEST || held == AGE_LATER))
            volume->set_member_state(drive, state_on_return(unit, drive, held));
    }
}

void store_drives_behind(ris *image)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use())
        if (logical_data &stored = image->array_config.logical[unit].cfg; stored.volume_state != VOL_FAILED)
            for (unsigned drive : bits_in(behind(unit)))
                stored.catching_up_map.add(drive);
}

void recall_drives_behind(unsigned unit, u32 unchanged)
{
    interrupts_off lock;
    logical_data *volume = unit_cfg(unit);
    sldd[unit].catching_up |= unchanged & volume->catching_up_map.mask();
    volume->catching_up_map.clear();
    volume->old_image_map.clear();
}

void recall_drives_that_left_last(unsigned unit)
{
    interrupts_off lock;
    const logical_data *volume = unit_cfg(unit);
    const auto in_state = [volume](member_state_code state) {
        return drives_where([=](unsigned drive) {
            return drive_in_layout(volume, drive) && drive_params[drive].drive_present &&
                   volume->drive_state[drive] == state;
        });
    };
    if (in_state(MEMBER_REBUILD) != 0)
        sldd[unit].left_last |= in_state(MEMBER_OK) & volume->replaced_marked_ok_map.mask();

    // A failed unit releases its absent spares, except those that it has lost last.
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++)
        if (const unsigned spare = volume->occupant(slot); spare != volume->drive_map[slot] &&
                                                           !drive_params[spare].drive_present &&
                                                           volume->drive_state[spare] != MEMBER_REBUILD)
            sldd[unit].left_last |= drive_bit(spare);
}

void store_drives_on_offer(ris *image)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        logical_data &stored = image->array_config.logical[unit].cfg;
        if (stored.volume_state != VOL_FAILED || expand_pending(unit))
            continue;
        for (unsigned drive : bits_in(good_members(&stored) & stored.replaced_marked_ok_map.mask()))
            if (!is_on_offer(unit, drive))
                stored.set_member_state(drive, MEMBER_REBUILD);
    }
}

void recall_drives_taken_for_good(unsigned unit)
{
    interrupts_off lock;
    logical_data *volume = unit_cfg(unit);
    if (volume->volume_state != VOL_FAILED)
        return;
    for (unsigned drive : bits_in(volume->replaced_marked_ok_map.mask()))
        if (volume->drive_state[drive] == MEMBER_REBUILD)
            volume->set_member_state(drive, MEMBER_OK);
}

void note_lost_writes(unsigned drive)
{
    assert_interrupts_off();
    for (unsigned unit : units_in_use()) {
        const auto is_good_member = [drive](const logical_data &layout) {
            return drive_in_layout(&layout, drive) && layout.drive_state[drive] == MEMBER_OK;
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
