// Questions to the configuration record.
#include "firmware/records/volumes/membership.h"

#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"

namespace tarvo {
namespace {

constexpr u8 NO_SUCH_UNIT = 255;

// Whether `holds` is true of the unit, which must be in use, or with ANY_UNIT of one that is.
template <typename Predicate>
bool holds_for(unsigned unit, Predicate holds)
{
    if (unit != ANY_UNIT)
        return unit_in_use(unit) && holds(unit);

    for (unsigned each : units_in_use())
        if (holds(each))
            return true;
    return false;
}

// The member and the spare that stands in for it.
u32 drives_of_slot(const logical_data &layout, unsigned slot)
{
    return drive_bit(layout.drive_map[slot]) | drive_bit(layout.occupant(slot));
}

u32 data_drives(const logical_data *layout)
{
    u32 drives = 0;
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        drives |= drives_of_slot(*layout, slot);
    return drives;
}

// The data positions that these drives hold a copy of, a bit each.
u32 positions_held(const logical_data &layout, u32 drives)
{
    u32 positions = 0;
    for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
        if (drives & drives_of_slot(layout, slot))
            positions |= drive_bit(slot % layout.primary_drive_count);
    return positions;
}

struct slot_states {
    member_state_code member;
    member_state_code occupant;
    bool has_spare;
};

template <typename Predicate>
unsigned count_slots(const logical_data *layout, unsigned first, unsigned slots, Predicate counts)
{
    unsigned count = 0;
    for (unsigned slot = first; slot < first + slots && slot < layout->physical_drive_count; slot++) {
        const unsigned member = layout->drive_map[slot];
        const unsigned occupant = layout->spare_map[member];
        count += counts(slot_states{layout->drive_state[member], layout->drive_state[occupant], occupant != member});
    }
    return count;
}

unsigned count_slots_in_state(const logical_data *layout, unsigned first, unsigned slots, member_state_code state)
{
    return count_slots(layout, first, slots, [state](slot_states slot) {
        if (state == MEMBER_REBUILD)
            return slot.member == state || slot.occupant == state;
        return (slot.member == MEMBER_FAILED ? slot.occupant : slot.member) == state;
    });
}

unsigned count_spared_slots(const logical_data *layout, unsigned group, member_state_code member_state,
                            member_state_code spare_state)
{
    const unsigned slots = layout->drives_per_parity_group;
    return count_slots(layout, group * slots, slots, [=](slot_states slot) {
        return slot.has_spare && slot.member == member_state && slot.occupant == spare_state;
    });
}

bool is_changing_keys(volume_state_code state)
{
    return state == VOL_PLAINTEXT_CONVERTING || state == VOL_DEK_REKEYING || state == VOL_PLAINTEXT_CONVERSION_QUEUED ||
           state == VOL_DEK_REKEY_QUEUED;
}

// A volume that waits for its expansion is still served from the old layout.
bool only_new_layout_has_failed(unsigned unit)
{
    return expand_pending(unit) && !(IoPathVars.expand_running && xp.unit == unit) &&
           unit_old_cfg(unit)->volume_state != VOL_FAILED && !global_ris->ctlr.lost_cache_volume_map.has(unit);
}

bool lacks_drives(volume_state_code state)
{
    return state == VOL_FAILED || state == VOL_WRONG_REPLACE || state == VOL_LOOSE_CABLE;
}

}  // namespace

bool unit_in_use(unsigned unit)
{
    return get_logical_volume_state(unit) != VOL_UNUSED;
}

logical_data *get_current_logical_data(unsigned unit)
{
    return global_ris && unit < MAX_UNITS ? unit_cfg(unit) : nullptr;
}

logical_data *get_logical_data(unsigned unit)
{
    logical_data *current = get_current_logical_data(unit);
    return current && expand_pending(unit) ? unit_old_cfg(unit) : current;
}

u64 ris_blocks_on_volume(unsigned unit)
{
    const logical_data *layout = get_current_logical_data(unit);
    return layout ? layout->blocks_on_volume : 0;
}

volume_state_code get_logical_volume_state(unsigned unit)
{
    const logical_data *layout = get_current_logical_data(unit);
    return layout ? layout->volume_state.get() : VOL_UNUSED;
}

bool drive_in_layout(const logical_data *layout, unsigned drive)
{
    return drive < MAX_DRIVES && (data_drives(layout) & drive_bit(drive));
}

bool drive_in_unit(unsigned drive, unsigned unit)
{
    return holds_for(unit, [drive](unsigned each) { return drive_in_layout(unit_cfg(each), drive); });
}

bool drive_in_old_unit(unsigned drive, unsigned unit)
{
    return expand_pending(unit) && holds_for(unit, [drive](unsigned each) {
               return expand_pending(each) && drive_in_layout(unit_old_cfg(each), drive);
           });
}

bool spare_for_unit(unsigned drive, unsigned unit)
{
    return drive < MAX_DRIVES &&
           holds_for(unit, [drive](unsigned each) { return unit_cfg(each)->spare_assignment_map.has(drive); });
}

bool configured(unsigned drive)
{
    return drive < MAX_DRIVES && (configured_drives(global_ris) & drive_bit(drive));
}

u32 member_mask(const logical_data *layout)
{
    u32 members = 0;
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        members |= drive_bit(layout->drive_map[slot]);
    return members;
}

bool can_be_served_from(const logical_data &layout, u32 drives)
{
    const unsigned positions = layout.primary_drive_count;
    unsigned slots_with_data = 0;
    for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
        slots_with_data += (drives & drives_of_slot(layout, slot)) != 0;
    return (keeps_copies(&layout) ? count_bits(positions_held(layout, drives)) : slots_with_data) >= positions;
}

unsigned part_of_data(const logical_data &layout, unsigned drive)
{
    for (const bool as_member : {true, false})
        for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
            if ((as_member ? layout.drive_map[slot].get() : layout.occupant(slot)) == drive)
                return keeps_copies(&layout) ? slot % layout.primary_drive_count : slot;
    return NO_DRIVE;
}

u32 configured_drives(const ris *image)
{
    u32 drives = 0;
    for (unsigned unit : units_in_use(image)) {
        drives |= image->array_config.logical[unit].cfg.spare_assignment_map.mask();
        for_each_layout(image, unit, [&](const logical_data &layout) { drives |= data_drives(&layout); });
    }
    return drives;
}

u32 indexes_in_service(const ris *image)
{
    return configured_drives(image) & drives_where([&](unsigned index) {
               return image->array_config.drive_status[index] != DRIVE_STATUS_MISSING;
           });
}

bool data_drive_in_any_unit(unsigned drive)
{
    return drive < MAX_DRIVES &&
           holds_for(ANY_UNIT, [drive](unsigned unit) { return member_mask(unit_cfg(unit)) & drive_bit(drive); });
}

bool spare_in_use(unsigned drive)
{
    return drive < MAX_DRIVES && holds_for(ANY_UNIT, [drive](unsigned unit) {
               return data_drives(unit_cfg(unit)) & ~member_mask(unit_cfg(unit)) & drive_bit(drive);
           });
}

bool matching_drive_map(unsigned unit_a, unsigned unit_b)
{
    return unit_in_use(unit_a) && unit_in_use(unit_b) && member_mask(unit_cfg(unit_a)) == member_mask(unit_cfg(unit_b));
}

bool valid_drive_index_for_configured_drives(const logical_data *layout)
{
    for (unsigned slot = 0; slot < layout->physical_drive_count && slot < count_of(layout->drive_map); slot++)
        if (layout->drive_map[slot] >= MAX_DRIVES)
            return false;
    return !layout->spare_assignment_map.any(MAX_DRIVES);
}

bool overlapping_sectors(const logical_data *layout, u64 first, u64 count)
{
    return first < layout->offset_to_data + layout->blocks_per_drive && layout->offset_to_data < first + count;
}

bool overlapping_volumes(unsigned unit, u32 drives, u64 first, u64 count)
{
    return unit_in_use(unit) && (data_drives(unit_cfg(unit)) & drives) &&
           overlapping_sectors(unit_cfg(unit), first, count);
}

bool overlaps_expanding_volumes(unsigned unit)
{
    return holds_for(ANY_UNIT, [unit](unsigned other) {
        const logical_data *before = unit_old_cfg(other);
        return other != unit && expand_pending(other) && (data_drives(unit_cfg(unit)) & data_drives(before)) &&
               overlapping_sectors(unit_cfg(unit), before->offset_to_data, before->blocks_per_drive);
    });
}

unsigned ris_get_volume_id(unsigned drive, u64 block)
{
    for (unsigned unit : units_in_use())
        if (drive_in_layout(unit_cfg(unit), drive) && overlapping_sectors(unit_cfg(unit), block, 1))
            return unit;
    return MAX_UNITS;
}

bool is_unit_ssd_only(unsigned unit)
{
    const logical_data *layout = get_current_logical_data(unit);
    if (!layout)
        return false;

    const drive_type_rule rule = layout->drive_type_mix_allowance;
    return rule == DRIVE_RULE_SSD || rule == DRIVE_RULE_SAS_SSD || rule == DRIVE_RULE_SATA_SSD;
}

unit_encryption_bits report_unit_encryption_flags(unsigned unit)
{
    const logical_data *layout = get_current_logical_data(unit);
    return layout ? layout->unit_encryption_flags : unit_encryption_bits{};
}

volume_state_code encryption_pseudo_unit_state(const logical_data *layout)
{
    const volume_state_code state = layout->volume_state;
    const unit_encryption_bits flags = layout->unit_encryption_flags;
    if (!flags || lacks_drives(state) || state == VOL_UNUSED || state == VOL_ERASING)
        return state;

    if ((flags & (CRYPT_ENCRYPTED | CRYPT_CONVERSION_QUEUED | CRYPT_CONVERTING)) && !IoPathVars.encryption_enabled)
        return VOL_CIPHERTEXT_LOCKOUT;
    if (flags & CRYPT_NEEDS_KEY)
        return VOL_NEED_CRYPTO_KEY;
    if (flags & CRYPT_REKEY_QUEUED)
        return VOL_DEK_REKEY_QUEUED;
    if (flags & CRYPT_REKEYING)
        return VOL_DEK_REKEYING;
    if (flags & CRYPT_CONVERSION_QUEUED)
        return VOL_PLAINTEXT_CONVERSION_QUEUED;
    if (flags & CRYPT_CONVERTING)
        return VOL_PLAINTEXT_CONVERTING;
    return state;
}

bool valid_unit_state_for_io(const logical_data *layout)
{
    if (layout->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED)
        return false;

    const volume_state_code state = encryption_pseudo_unit_state(layout);
    return state == VOL_OK || state == VOL_DEGRADED || state == VOL_NEEDS_REBUILD || state == VOL_REBUILDING ||
           is_changing_keys(state);
}

u8 get_unit_status(unsigned unit, volume_state_code *state, volume_state_code *raw_state, u32 *state_bits,
                   const logical_data *layout)
{
    if (!get_current_logical_data(unit) || !state)
        return NO_SUCH_UNIT;

    volume_state_code raw = layout->volume_state;
    *state = encryption_pseudo_unit_state(layout);
    if (!lacks_drives(*state) || (*state == VOL_FAILED && only_new_layout_has_failed(unit))) {
        if (IoPathVars.abnormal_volume_state)
            *state = raw = VOL_NOT_AVAILABLE;
        else if (layout->miscellaneous_unit_flags & UNIT_NOT_SUPPORTED)
            *state = VOL_UNSUPPORTED;
        else if (expand_pending(unit) && !is_changing_keys(*state))
            *state = raw = IoPathVars.expand_running && xp.unit == unit ? VOL_EXPANDING : VOL_NEEDS_EXPAND;
    }

    if (raw_state)
        *raw_state = raw;
    if (state_bits)
        *state_bits = 0;
    return 0;
}

unsigned count_drives_in_state(const logical_data *layout, member_state_code state)
{
    return count_slots_in_state(layout, 0, layout->physical_drive_count, state);
}

unsigned count_drives_in_group_in_state(const logical_data *layout, unsigned group, member_state_code state)
{
    return count_slots_in_state(layout, group * layout->drives_per_parity_group, layout->drives_per_parity_group,
                                state);
}

unsigned count_spare_replacement_drives_in_group(const logical_data *layout, unsigned group)
{
    return count_spared_slots(layout, group, MEMBER_FAILED, MEMBER_REBUILD);
}

unsigned count_predictive_spare_replacement_drives_in_group(const logical_data *layout, unsigned group)
{
    return count_spared_slots(layout, group, MEMBER_OK, MEMBER_REBUILD);
}

unsigned count_spare_ok_drives_in_group(const logical_data *layout, unsigned group)
{
    return count_spared_slots(layout, group, MEMBER_REBUILD, MEMBER_OK);
}

}  // namespace tarvo
