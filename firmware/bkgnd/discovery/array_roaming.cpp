// Taking in volumes whose drives carry another configuration than the chosen one: that of another controller, or an
// older branch of this one's.
#include "firmware/bkgnd/discovery/array_roaming.h"

#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/cache/cache.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

u64 remerged_units_needing_cache_invalidation;

// A foreign copy, and where the drives that it names are now.
struct visitor {
    const ris *copy;
    u32 arrived;  // by the copy's indexes, like `now_at`
    u8 now_at[MAX_DRIVES];

    bool has(unsigned index) const { return arrived & drive_bit(index); }
};

visitor locate_drives(const ris *copy, const drive_ris_entry *drives)
{
    visitor guest{copy};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (drives[drive].copy == copy && !guest.has(drives[drive].drive_id)) {
            guest.arrived |= drive_bit(drives[drive].drive_id);
            guest.now_at[drives[drive].drive_id] = static_cast<u8>(drive);
        }
    }
    return guest;
}

bool is_last_member(const visitor &guest, const logical_data &layout, unsigned drive)
{
    bool among_them = false;
    for (unsigned member : bits_in(member_mask(&layout))) {
        if (!guest.has(member) || guest.now_at[member] > drive)
            return false;
        among_them |= guest.now_at[member] == drive;
    }
    return among_them;
}

bool same_volume(const logical_data &a, const logical_data &b)
{
    return a.configuration_signature == b.configuration_signature &&
           a.data_distribution_mode == b.data_distribution_mode && a.physical_drive_count == b.physical_drive_count &&
           a.primary_drive_count == b.primary_drive_count && a.fault_tolerance_mode == b.fault_tolerance_mode &&
           a.backed_out_write_drives == b.backed_out_write_drives &&
           a.parity_distribution_mode == b.parity_distribution_mode && a.distribution_factor == b.distribution_factor &&
           a.operating_system == b.operating_system && a.blocks_per_row == b.blocks_per_row &&
           a.offset_to_data == b.offset_to_data && a.blocks_per_drive == b.blocks_per_drive &&
           a.blocks_on_volume == b.blocks_on_volume && a.bytes_per_group == b.bytes_per_group;
}

unsigned find_same_volume(const logical_data &layout)
{
    for (unsigned unit : units_in_use())
        if (same_volume(*unit_cfg(unit), layout))
            return unit;
    return ANY_UNIT;
}

unsigned find_free_unit()
{
    for (unsigned unit = 0; unit < MAX_CONFIGURED_UNITS; unit++)
        if (!unit_in_use(unit))
            return unit;
    return ANY_UNIT;
}

unsigned adopt_drive(const visitor &guest, const logical_data &source, unsigned index, logical_data *target)
{
    const unsigned drive = guest.now_at[index];
    target->set_member_state(drive, source.drive_state[index]);
    target->replaced_marked_ok_map.set(drive, source.replaced_marked_ok_map.has(index));
    global_ris->array_config.drive_status[drive] = guest.copy->array_config.drive_status[index].get();
    drive_params[drive].array_drive_added = true;
    return drive;
}

void adopt_members(const visitor &guest, const logical_data &source, logical_data *target)
{
    target->reset_drives();
    target->replaced_marked_ok_map.clear();
    for (unsigned slot = 0; slot < source.physical_drive_count; slot++) {
        const unsigned member = adopt_drive(guest, source, source.drive_map[slot], target);
        target->drive_map[slot] = static_cast<u8>(member);

        const unsigned occupant = source.occupant(slot);
        if (occupant != source.drive_map[slot] && guest.has(occupant)) {
            const unsigned spare = adopt_drive(guest, source, occupant, target);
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

// A spare that holds the visitor's copy is adopted where it is now. Any other keeps its old index; if that is another
// array's spare here, it is looked for at its old distance from the volume's last member. MoveSpares() later corrects
// what is still wrong.
void adopt_spares(const visitor &guest, const logical_data &source, unsigned unit)
{
    logical_data *target = unit_cfg(unit);
    const unsigned last_slot = source.physical_drive_count - 1;
    target->spare_assignment_map.clear();

    for (unsigned index : bits_in(source.spare_assignment_map.mask())) {
        if (guest.has(index)) {
            target->spare_assignment_map.add(adopt_drive(guest, source, index, target));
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

void adopt_volume(const visitor &guest, const logical_data &source, unsigned unit)
{
    logical_data *target = unit_cfg(unit);
    copy_shared(target, &source);
    adopt_members(guest, source, target);
    adopt_spares(guest, source, unit);

    // The progress of a rebuild is stored with the other configuration, not with the volume, so the rebuild starts
    // over.
    if (target->volume_state == VOL_REBUILDING)
        target->set_volume_state(VOL_NEEDS_REBUILD);
    if (rebuild_progress_record &progress = global_ris->array_config.rebuild_progress[0]; progress.unit == unit)
        progress = {};
    swapped_cables |= IMPORT_VOLUME_ADDED;
}

// These two return the unit as a set, which is empty when the volume was not taken.
u64 remerge_volume(const visitor &guest, const logical_data &source, unsigned unit)
{
    const ris_array &ours = global_ris->array_config;
    const ris_array &theirs = guest.copy->array_config;
    if (theirs.config_signature != ours.config_signature) {
        UART_Print(0, "Re-merging previously branched unit U%02u\n", unit);
        remerged_units_needing_cache_invalidation |= unit_bit(unit);
    } else if (unit_cfg(unit)->volume_state != VOL_FAILED && theirs.save_count < ours.save_count + 2) {
        return 0;
    }
    adopt_volume(guest, source, unit);
    return unit_bit(unit);
}

u64 add_volume(const visitor &guest, unsigned their_unit)
{
    const unsigned unit = find_free_unit();
    if (unit == ANY_UNIT) {
        swapped_cables |= IMPORT_TOO_MANY_VOLUMES;
        return 0;
    }

    const ris_controller &their_ctlr = guest.copy->ctlr;
    const bool cached =
        (their_ctlr.cache_flags & CACHE_FLAG_CONFIGURED) && !their_ctlr.uncached_volume_map.has(their_unit);
    global_ris->ctlr.uncached_volume_map.set(unit, !cached);
    global_ris->ctlr.lost_cache_volume_map.set(unit, their_ctlr.lost_cache_volume_map.has(their_unit));
    adopt_volume(guest, guest.copy->array_config.logical[their_unit].cfg, unit);
    return unit_bit(unit);
}

bool contradicts_the_others(unsigned unit)
{
    const logical_data *layout = unit_cfg(unit);
    const u32 members = member_mask(layout);
    if (count_bits(members) != layout->physical_drive_count)
        return true;

    for (unsigned other : units_in_use()) {
        const logical_data *theirs = unit_cfg(other);
        if (members & theirs->spare_assignment_map.mask())
            return true;
        if (other != unit && (members & member_mask(theirs)) &&
            overlapping_sectors(theirs, layout->offset_to_data, layout->blocks_per_drive))
            return true;
    }
    return false;
}

}  // namespace

u64 MoveArray(unsigned drive, const drive_ris_entry *drives)
{
    // In the middle of an expansion the data is in neither layout.
    const ris *copy = drives[drive].copy;
    if (copy->array_config.expand_stuff.count != 0)
        return 0;

    const visitor guest = locate_drives(copy, drives);
    u64 imported = 0;
    for (unsigned their_unit : units_in_use(copy)) {
        const logical_data &source = copy->array_config.logical[their_unit].cfg;
        if (!is_last_member(guest, source, drive))
            continue;

        const unsigned unit = find_same_volume(source);
        imported |= unit != ANY_UNIT ? remerge_volume(guest, source, unit) : add_volume(guest, their_unit);
    }
    return imported;
}

bool MoveCleanup()
{
    for (unsigned unit : units_in_use()) {
        if (contradicts_the_others(unit)) {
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
