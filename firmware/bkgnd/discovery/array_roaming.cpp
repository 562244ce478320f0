// Taking in volumes whose drives carry another configuration than the chosen one: that of another controller, or an
// older branch of this one's.
//
// Tests: tests/outside/configuration/configuration_roaming_test.cpp and guests_test.cpp.
#include "firmware/bkgnd/discovery/array_roaming.h"

#include <cstring>

#include "firmware/bkgnd/discovery/drive_roaming.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/drain.h"
#include "firmware/cache/lines/dirty_queue.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/deleted_volumes.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

u64 remerged_units_needing_cache_invalidation;

// An account from another copy than the chosen one, and where the drives that it names are now.
struct visitor : volume_verdict {
    u32 arrived;  // by the copy's indexes, like `now_at`
    u8 now_at[MAX_DRIVES];
    u32 replacements;  // members by the live record, with a drive in their bay that holds it: it may have replaced them

    const ris *copy() const { return latest.copy; }
    const logical_data &layout() const { return latest.layout(); }
    bool has(unsigned index) const { return arrived & drive_bit(index); }
};

// A lost member may have become the active spare of another volume since. The record can't have a drive as both.
visitor locate_drives(const volume_verdict &verdict, const drive_ris_entry *drives)
{
    visitor guest{verdict};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const bool trusted = verdict.trusted & drive_bit(drive);
        const unsigned index = drives[drive].copy ? index_in_copy(guest.copy(), drive, drives) : NO_DRIVE;
        if (index != NO_DRIVE && (trusted || (!guest.has(index) && !spare_in_use(drive)))) {
            guest.arrived |= drive_bit(index);
            guest.now_at[index] = static_cast<u8>(drive);
        }
    }
    return guest;
}

u32 vacant_indexes()
{
    return ~configured_drives(global_ris) &
           drives_where([](unsigned drive) { return !drive_params[drive].drive_present; });
}

// Where the live record keeps a member of the visitor that isn't there: with its other volumes, or else in a bay that
// is empty or has a replacement; its old one if it can. `taken` has the indexes that the volume has got so far.
unsigned place_absent_drive(const visitor &guest, unsigned index, u32 taken)
{
    const ris_device &device = guest.copy()->disk.device[index];
    for (unsigned drive : bits_in(configured_drives(global_ris) & ~taken))
        if (memcmp(global_ris->disk.device[drive].identity, device.identity, sizeof device.identity) == 0 &&
            !spare_in_use(drive))
            return drive;

    const u32 vacant = (vacant_indexes() | (guest.replacements & ~configured_drives(global_ris))) & ~taken;
    if (vacant == 0)
        return NO_DRIVE;
    const unsigned drive = vacant & drive_bit(index) ? index : *bits_in(vacant);
    global_ris->disk.device[drive] = device;
    return drive;
}

// Gives every member and every spare that stands in an index. False when there are none left.
bool place_drives(visitor &guest)
{
    const u32 named = drives_where([&](unsigned index) { return drive_in_layout(&guest.layout(), index); });
    u32 taken = 0;
    for (unsigned index : bits_in(named & guest.arrived))
        taken |= drive_bit(guest.now_at[index]);

    for (unsigned index : bits_in(named & ~guest.arrived)) {
        const unsigned drive = place_absent_drive(guest, index, taken);
        if (drive == NO_DRIVE)
            return false;
        guest.now_at[index] = static_cast<u8>(drive);
        taken |= drive_bit(drive);
    }
    return true;
}

unsigned find_free_unit()
{
    for (unsigned unit = 0; unit < MAX_CONFIGURED_UNITS; unit++)
        if (!unit_in_use(unit))
            return unit;
    return NO_UNIT;
}

unsigned adopt_drive(const visitor &guest, unsigned index, logical_data *target)
{
    const logical_data &source = guest.layout();
    const unsigned drive = guest.now_at[index];
    target->set_member_state(drive, source.drive_state[index]);
    target->replaced_marked_ok_map.set(drive, source.replaced_marked_ok_map.has(index));
    return drive;
}

void adopt_members(const visitor &guest, logical_data *target)
{
    const logical_data &source = guest.layout();
    target->reset_drives();
    target->replaced_marked_ok_map.clear();
    target->catching_up_map.clear();
    target->old_image_map.clear();
    for (unsigned slot = 0; slot < source.physical_drive_count; slot++) {
        const unsigned member = adopt_drive(guest, source.drive_map[slot], target);
        target->drive_map[slot] = static_cast<u8>(member);

        if (const unsigned occupant = source.occupant(slot); occupant != source.drive_map[slot]) {
            const unsigned spare = adopt_drive(guest, occupant, target);
            target->spare_map[member] = static_cast<u8>(spare);
            global_ris->array_config.spare_replaces[spare] = static_cast<u8>(member);
        }
    }
}

bool is_spare_of_another_array(unsigned drive, unsigned unit)
{
    for (unsigned other : units_in_use())
        if (spare_for_unit(drive, other) && !matching_drive_map(unit, other))
            return true;
    return false;
}

bool can_be_spare_of(unsigned drive, unsigned unit)
{
    return drive < MAX_DRIVES && drive_params[drive].drive_present && !data_drive_in_any_unit(drive) &&
           !is_spare_of_another_array(drive, unit) &&
           drive_params[drive].blocks >= unit_cfg(unit)->drive_blocks_needed() &&
           DriveTypeCompatibilityCheck(drive, unit_cfg(unit)->drive_type_mix_allowance);
}

// A spare that is there, or stands in, is adopted where it is now. Any other keeps its old index; if that is another
// array's spare here, it is looked for at its old distance from the volume's last member. MoveSpares() later corrects
// what is still wrong.
void adopt_spares(const visitor &guest, unsigned unit)
{
    const logical_data &source = guest.layout();
    logical_data *target = unit_cfg(unit);
    const unsigned last_slot = source.physical_drive_count - 1;
    target->spare_assignment_map.clear();

    for (unsigned index : bits_in(source.spare_assignment_map.mask())) {
        if (guest.has(index) || drive_in_layout(&source, index)) {
            target->spare_assignment_map.add(adopt_drive(guest, index, target));
            continue;
        }

        unsigned spare = index;
        if (drive_params[index].drive_present && !spare_in_use(index) && is_spare_of_another_array(index, unit)) {
            spare = index + target->drive_map[last_slot] - source.drive_map[last_slot];
            if (!can_be_spare_of(spare, unit))
                continue;
        }
        target->spare_assignment_map.add(spare);
        if (!drive_in_layout(target, spare))
            target->set_member_state(spare, MEMBER_REBUILD);
    }
}

void forget_volume(unsigned unit)
{
    unit_cfg(unit)->set_volume_state(VOL_UNUSED);
    unit_cfg(unit)->reset_drives();
    global_ris->ctlr.lost_cache_volume_map.remove(unit);
    global_ris->array_config.expand_stuff.failed_expand_volume_map.remove(unit);
}

// The unit is not in use. False when that can't be changed.
bool adopt_volume(visitor guest, unsigned unit)
{
    if (!place_drives(guest))
        return false;

    logical_data *target = unit_cfg(unit);
    copy_shared(target, &guest.layout());
    adopt_members(guest, target);
    adopt_spares(guest, unit);
    if (guest.copy()->ctlr.lost_cache_volume_map.has(guest.latest.unit))
        global_ris->ctlr.lost_cache_volume_map.add(unit);
    if (guest.copy()->array_config.expand_stuff.failed_expand_volume_map.has(guest.latest.unit))
        global_ris->array_config.expand_stuff.failed_expand_volume_map.add(unit);

    // The progress of a rebuild is stored with the other configuration, not with the volume, so the rebuild starts
    // over.
    if (target->volume_state == VOL_REBUILDING)
        target->set_volume_state(VOL_NEEDS_REBUILD);
    if (rebuild_progress_record &progress = global_ris->array_config.rebuild_progress[0]; progress.unit == unit)
        progress = {};
    return true;
}

bool contradicts_the_others(unsigned unit)
{
    const logical_data *layout = unit_cfg(unit);
    const u32 members = member_mask(layout);
    if (count_bits(members) != layout->physical_drive_count)
        return true;

    const u32 serving = drives_where([&](unsigned drive) { return drive_in_layout(layout, drive); });
    for (unsigned other : units_in_use()) {
        const logical_data *theirs = unit_cfg(other);
        if (other != unit && overlapping_volumes(other, serving, layout->offset_to_data, layout->blocks_per_drive))
            return true;
        for (unsigned spare : bits_in(members & theirs->spare_assignment_map.mask()))
            if (drive_in_layout(theirs, spare) && !(member_mask(theirs) & drive_bit(spare)))
                return true;
    }
    return false;
}

// The record can't have a drive as both. For an idle spare MoveSpares() has mended that.
bool has_a_spare_as_member(unsigned unit)
{
    return member_mask(unit_cfg(unit)) & drives_where([](unsigned drive) { return spare_for_unit(drive, ANY_UNIT); });
}

// ---- The volumes of the chosen copy.

// A drive that has joined the volume elsewhere may stand where the record has another volume's absent member.
void make_room_for(const visitor &guest, const ris *chosen, const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(guest.trusted)) {
        ris_device &device = global_ris->disk.device[drive];
        if (index_in_copy(chosen, drive, drives) != NO_DRIVE || is_same_disk(global_ris, drive, drive))
            continue;
        if (configured(drive) && vacant_indexes() != 0)
            exchange_indexes(drive, *bits_in(vacant_indexes()));
        memcpy(device.identity, drive_params[drive].serial_number, sizeof device.identity);
    }
}

bool remerge_volume(visitor guest, unsigned unit, const ris *chosen, const drive_ris_entry *drives)
{
    // In the middle of an expansion the data is in neither layout.
    if (queued_for_expansion(chosen, unit) || queued_for_expansion(guest.copy(), guest.latest.unit))
        return false;

    guest.replacements =
        member_mask(unit_cfg(unit)) & drives_where([&](unsigned drive) { return drives[drive].selected; });
    const volume_state_code before = unit_cfg(unit)->set_volume_state(VOL_UNUSED);
    make_room_for(guest, chosen, drives);
    if (!adopt_volume(guest, unit)) {
        unit_cfg(unit)->set_volume_state(before);
        return false;
    }

    // A cache that has followed the volume knows whether these drives lack its data or have later data.
    if (!cache_has_followed(unit))
        remerged_units_needing_cache_invalidation |= unit_bit(unit);
    return true;
}

bool comes_from_another_branch(const volume_verdict &verdict, const ris *chosen, const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(verdict.trusted))
        if (drives[drive].copy->array_config.config_signature != chosen->array_config.config_signature)
            return true;
    return false;
}

u32 drives_that_know_volume(const logical_data &volume, const drive_ris_entry *drives)
{
    return drives_where([&](unsigned drive) { return bool(find_volume(drives[drive].copy, volume)); });
}

void update_resident(unsigned unit, const ris *chosen, const drive_ris_entry *drives, roamed_volumes &result)
{
    const volume_verdict verdict = judge_volume({chosen, unit}, drives);
    const u32 selected = drives_where([&](unsigned drive) { return drives[drive].selected; });
    u32 rivals = verdict.rivals;
    result.trusted[unit] = verdict.trusted;

    if (verdict.latest.copy == chosen)
        result.trusted[unit] |= selected;
    else if (rivals == 0 && remerge_volume(locate_drives(verdict, drives), unit, chosen, drives))
        result.imported |= unit_bit(unit);
    else
        rivals |= drives_where([&](unsigned drive) { return drives[drive].copy == verdict.latest.copy; });

    if (rivals != 0) {
        result.disputed |= unit_bit(unit);
        result.rivals |= rivals & ~selected;
        result.trusted[unit] = (drives_that_know_volume(*unit_cfg(unit), drives) & ~rivals) | selected;
    } else if (comes_from_another_branch(verdict, chosen, drives)) {
        UART_Print(0, "Re-merging previously branched unit U%02u\n", unit);
    }
}

// ---- The volumes that the chosen copy doesn't know.

// The volumes of `chosen` that were deleted elsewhere, and of which no drive that is there holds anything.
u64 units_deleted_meanwhile(const ris *chosen, const drive_ris_entry *drives, const roamed_volumes &result)
{
    u64 units = 0;
    for (unsigned unit : units_in_use(chosen)) {
        const bool is_listed = drives_where([&](unsigned drive) {
                                   return drives[drive].copy && lists_as_deleted(drives[drive].copy, *unit_cfg(unit));
                               }) != 0;
        if (is_listed && !(good_indexes({global_ris, unit}) & result.trusted[unit]) &&
            !queued_for_expansion(chosen, unit))
            units |= unit_bit(unit);
    }
    return units;
}

// The drives that get the live record in place of the copy that they came with: with the next save, or once the host
// accepts a failed volume.
u32 drives_taken_in(const roamed_volumes &result)
{
    u32 taken = 0;
    for (unsigned unit : units_in_use()) {
        taken |= result.trusted[unit];
        if (unit_cfg(unit)->volume_state == VOL_FAILED)
            taken |= drives_where([=](unsigned drive) { return indexes_of_disk(drive) & member_mask(unit_cfg(unit)); });
    }
    return taken;
}

// A volume is taken in when all its drives are there. If another volume has brought in one of them, a part is enough,
// because that drive's record of it would be lost; unless the volume has been deleted. One that is listed as deleted is
// taken in only as a mirror that has given up a member: the mirror may have gone on without that where nobody has
// deleted it.
bool is_due(const volume_verdict &verdict, const drive_ris_entry *drives, const roamed_volumes &result)
{
    const logical_data &layout = verdict.latest.layout();
    if (lists_as_deleted(global_ris, layout))
        return verdict.trusted != 0 && verdict.whole && (member_mask(&layout) & ~good_indexes(verdict.latest));
    if (verdict.trusted & drives_taken_in(result))
        return !has_been_deleted(verdict.latest, drives);
    return verdict.trusted != 0 && verdict.whole;
}

// Returns the unit, or NO_UNIT when the volume is refused.
unsigned add_volume(const visitor &guest)
{
    const unsigned unit = find_free_unit();
    if (unit == NO_UNIT) {
        swapped_cables |= IMPORT_TOO_MANY_VOLUMES;
        return NO_UNIT;
    }
    if (guest.rivals != 0 || (guest.trusted & drives_left_alone) ||
        guest.copy()->array_config.expand_stuff.count != 0 || !adopt_volume(guest, unit))
        return NO_UNIT;
    if (contradicts_the_others(unit) || overlaps_expanding_volumes(unit)) {
        swapped_cables |= IMPORT_CONFIG_REJECTED;
        forget_volume(unit);
        return NO_UNIT;
    }

    const ris_controller &their_ctlr = guest.copy()->ctlr;
    const bool cached =
        (their_ctlr.cache_flags & CACHE_FLAG_CONFIGURED) && !their_ctlr.uncached_volume_map.has(guest.latest.unit);
    global_ris->ctlr.uncached_volume_map.set(unit, !cached);
    return unit;
}

// Adds the first volume that is due and not refused already. False when there is none.
bool add_next_volume(const drive_ris_entry *drives, u64 &added, roamed_volumes &result)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        for (unsigned their_unit : units_in_use(drives[drive].selected ? nullptr : drives[drive].copy)) {
            const volume_account account{drives[drive].copy, their_unit};
            if (find_volume(global_ris, account.layout()))
                continue;

            const volume_verdict verdict = judge_volume(account, drives);
            const u32 concerned = verdict.trusted | verdict.rivals;
            if (!is_due(verdict, drives, result) || !(concerned & ~drives_left_alone))
                continue;

            if (const unsigned unit = add_volume(locate_drives(verdict, drives)); unit != NO_UNIT) {
                result.trusted[unit] = verdict.trusted;
                added |= unit_bit(unit);
                return true;
            }

            // The refused volume's drives may have brought others, which must go again.
            drives_left_alone |= concerned;
            for (unsigned unit : bits_in(added))
                forget_volume(unit);
            added = 0;
            return true;
        }
    }
    return false;
}

void add_guests(const ris *chosen, const drive_ris_entry *drives, roamed_volumes &result)
{
    for (unsigned unit : bits_in(units_deleted_meanwhile(chosen, drives, result)))
        forget_volume(unit);

    u64 added = 0;
    while (add_next_volume(drives, added, result)) {
    }
    result.imported = (result.imported | added) & units_in_use().left;
}

}  // namespace

void MoveArray(const ris *chosen, const drive_ris_entry *drives, roamed_volumes *result)
{
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].copy && !drives[drive].selected)
            list_deleted_volumes_of(drives[drive].copy);
    for (unsigned unit : units_in_use(chosen))
        update_resident(unit, chosen, drives, *result);
    if (result->disputed == 0)
        add_guests(chosen, drives, *result);

    for (unsigned unit : bits_in(result->imported)) {
        swapped_cables |= IMPORT_VOLUME_ADDED;
        for (unsigned drive : bits_in(result->trusted[unit]))
            drive_params[drive].array_drive_added = !drives[drive].selected;
    }
}

bool MoveCleanup()
{
    for (unsigned unit : units_in_use()) {
        if (contradicts_the_others(unit) || has_a_spare_as_member(unit)) {
            swapped_cables |= IMPORT_CONFIG_REJECTED;
            global_ris = nullptr;
            return true;
        }
    }

    if (volume_added())
        update_configured_drive_count();
    return false;
}

bool check_invalidate_cache_for_remerged_units()
{
    const u32 dirty_before = DirtyQLength();
    const u64 units = remerged_units_needing_cache_invalidation;
    remerged_units_needing_cache_invalidation = 0;

    for (unsigned unit : bits_in(units)) {
        UART_Print(0, "Invalidating cache for re-merged unit %d\n", unit);
        invalidate_cache_for_volume(static_cast<u8>(unit));
    }
    return units != 0 && DirtyQLength() < dirty_before;
}

bool volume_added()
{
    return swapped_cables & IMPORT_VOLUME_ADDED;
}

}  // namespace tarvo
