// A dormant volume has taken no write since it last ran, so its absent members are as good as they were. The live
// record has them failed, for the host to see and for a replacement to be accepted. A save stores the volume as it was
// instead, with those drives missing and their serial numbers kept, and the start that finds them again knows exactly
// which of them hold the data.
//
// A drive that holds the stored record is believed to be what that record says. So a disk that stands in an absent
// member's place gets no record. If other volumes need it to have one, the absent member is given up.
//
// Tests: tests/outside/configuration/forgotten_disks_test.cpp.
#include "firmware/volumes/ris/dormant_volumes.h"

#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/volumes/ris/device_identifier.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// Under the global lock.
struct dormant_volume {
    bool in_use;
    bool queued;  // for an expansion
    u32 away;
    logical_data cfg;
    logical_data old_cfg;
};
dormant_volume dormant[MAX_CONFIGURED_UNITS];
ris_device known_device[MAX_DRIVES];

// Units can be renumbered, and commands for other volumes can change their drives.
dormant_volume *find(unsigned unit)
{
    const logical_data &live = *unit_cfg(unit);
    for (dormant_volume &volume : dormant) {
        const logical_data &before = volume.cfg;
        if (volume.in_use && same_volume(live, before) &&
            live.configuration_signature == before.configuration_signature &&
            member_mask(&live) == member_mask(&before) && queued_for_expansion(global_ris, unit) == volume.queued)
            return &volume;
    }
    return nullptr;
}

u32 drives_of(unsigned unit)
{
    return drives_where([unit](unsigned drive) {
        return drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit) || spare_for_unit(drive, unit);
    });
}

// A disk that stands for a lost member of a failed volume holds nothing of it until the host accepts it.
u32 drives_that_need_record(unsigned unit)
{
    const logical_data &layout = *unit_cfg(unit);
    const bool waits = layout.volume_state == VOL_FAILED && !queued_for_expansion(global_ris, unit);
    return drives_of(unit) & drives_where([&](unsigned drive) {
               return !waits || (layout.drive_state[drive] == MEMBER_OK && !layout.replaced_marked_ok_map.has(drive));
           });
}

// Data that was lost in another way keeps the volume failed for good.
dormant_volume *find_restorable(unsigned unit)
{
    const bool lost = global_ris->ctlr.lost_cache_volume_map.has(unit) ||
                      global_ris->array_config.expand_stuff.failed_expand_volume_map.has(unit);
    return lost ? nullptr : find(unit);
}

// A spare that has gone to another volume no longer stands in here: the two would claim the same blocks, and the load
// refuses such a record.
void give_up_in(logical_data &layout, unsigned drive)
{
    layout.set_member_state(drive, MEMBER_REBUILD);
    for (unsigned slot = 0; slot < layout.physical_drive_count; slot++)
        if (const unsigned member = layout.drive_map[slot]; layout.spare_map[member] == drive)
            layout.spare_map[member] = static_cast<u8>(member);
}

// A spare that roams may have become another volume's member, and the load refuses a record that has it as both. Where
// it stands in it goes on doing so, with what it holds.
void drop_lost_spares(logical_data &stored, const logical_data &live)
{
    stored.spare_assignment_map.assign(stored.spare_assignment_map.mask() & live.spare_assignment_map.mask());
}

void give_up(dormant_volume &volume, u32 drives)
{
    for (unsigned drive : bits_in(drives & volume.away)) {
        give_up_in(volume.cfg, drive);
        give_up_in(volume.old_cfg, drive);
    }
    volume.away &= ~drives;
}

}  // namespace

void make_dormant(unsigned unit, u32 away)
{
    if (unit >= MAX_CONFIGURED_UNITS)
        return;

    dormant_volume &volume = dormant[unit];
    volume.in_use = true;
    volume.queued = queued_for_expansion(global_ris, unit);
    volume.away = away & drives_of(unit);
    copy_shared(&volume.cfg, unit_cfg(unit));
    copy_shared(&volume.old_cfg, unit_old_cfg(unit));
    if (volume.cfg.volume_state == VOL_REBUILDING)
        volume.cfg.set_volume_state(VOL_NEEDS_REBUILD);

    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        known_device[drive] = global_ris->disk.device[drive];

    // These are the volume's very drives, but have been wiped, or written over with an old image.
    const u32 spoiled = volume.away & drives_where([](unsigned drive) {
                            return drive_params[drive].drive_present &&
                                   global_ris->array_config.drive_status[drive] != DRIVE_STATUS_MISSING &&
                                   is_same_disk(global_ris, drive, drive);
                        });
    give_up(volume, spoiled);
}

bool is_dormant(unsigned unit)
{
    return find(unit);
}

void end_dormancy(unsigned unit)
{
    for (dormant_volume &volume : dormant)
        if (same_volume(*unit_cfg(unit), volume.cfg))
            volume.in_use = false;
}

void dormant_drive_left(unsigned drive)
{
    for (dormant_volume &volume : dormant)
        volume.away |= drive_bit(drive);
}

u32 restore_dormant_volumes(ris *image)
{
    u32 needed = 0;
    for (unsigned unit : units_in_use()) {
        const dormant_volume *volume = find_restorable(unit);
        needed |= volume ? drives_of(unit) & ~volume->away : drives_that_need_record(unit);
    }
    needed &= drives_where([image](unsigned drive) {
        return drive_params[drive].drive_present && image->array_config.drive_status[drive] != DRIVE_STATUS_MISSING;
    });

    u32 withheld = 0;
    for (unsigned unit : units_in_use()) {
        if (dormant_volume *volume = find_restorable(unit)) {
            give_up(*volume, needed);
            drop_lost_spares(volume->cfg, *unit_cfg(unit));
            copy_shared(&image->array_config.logical[unit].cfg, &volume->cfg);
            copy_shared(&image->array_config.logical[unit].old_cfg, &volume->old_cfg);
            withheld |= volume->away & configured_drives(image) & ~needed;
        }
    }

    for (unsigned drive : bits_in(withheld)) {
        image->array_config.drive_status[drive] = DRIVE_STATUS_MISSING;
        image->disk.device[drive] = known_device[drive];
    }
    return withheld;
}

}  // namespace tarvo
