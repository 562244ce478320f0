// Finding drives at start-up for the idle spares that are gone or no longer suit their volumes.
//
// Tests: tests/outside/configuration/configuration_roaming_test.cpp and guests_test.cpp.
#include "firmware/bkgnd/discovery/spare_roaming.h"

#include <algorithm>

#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/replacement.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

// What the volumes ask of the spare that the record has at one index.
struct spare_need {
    u64 units;
    u64 blocks;
    drive_type_rule rule;
    bool redundant_path;
};

// Each set has a bit for a drive index. `kept`, `wanted`, `now_data_drives` and `unfit` speak of the spare that the
// record has at that index; `blank`, `foreign`, `guests` and `taken` of the drive that is there now.
struct spare_plan {
    spare_need need[MAX_DRIVES];
    u32 kept;
    u32 wanted;
    u32 now_data_drives;
    u32 unfit;
    u32 blank;
    u32 foreign;
    u32 guests;
    u32 taken;

    u32 free_drives() const { return (blank | foreign) & ~taken; }
};

void set_spare(unsigned drive, u64 units, bool assigned)
{
    for (unsigned unit : bits_in(units)) {
        for_each_layout(global_ris.get(), unit, [&](logical_data &layout) {
            layout.spare_assignment_map.set(drive, assigned);
            if (assigned)
                layout.set_member_state(drive, MEMBER_REBUILD);
            else if (layout.drive_state[drive] == MEMBER_REBUILD && !drive_in_layout(&layout, drive))
                layout.set_member_state(drive, MEMBER_FAILED);
        });
    }
}

void collect_needs(spare_plan &plan)
{
    for (unsigned unit : units_in_use()) {
        const logical_data *layout = unit_cfg(unit);
        for (unsigned spare :
             bits_in(layout->spare_status & SPARE_ASSIGNED ? layout->spare_assignment_map.mask() : 0)) {
            if (spare_in_use(spare))
                continue;

            spare_need &need = plan.need[spare];
            need.units |= unit_bit(unit);
            need.blocks = std::max(need.blocks, layout->drive_blocks_needed());
            need.rule = layout->drive_type_mix_allowance;
            need.redundant_path |= layout->redundant_path_flags.has(PATHS_REDUNDANT);
        }
    }
}

// A spare that has gone together with its volumes may well come back with them.
bool serves_a_live_volume(const spare_need &need)
{
    for (unsigned unit : bits_in(need.units))
        if (!is_down(unit_cfg(unit)->volume_state) && can_be_served_from(*unit_cfg(unit), drives_where(is_at_hand)))
            return true;
    return false;
}

bool has_size_and_type(unsigned drive, const spare_need &need)
{
    return drive_params[drive].blocks >= need.blocks && DriveTypeCompatibilityCheck(drive, need.rule);
}

void judge_spare(spare_plan &plan, unsigned spare)
{
    const spare_need &need = plan.need[spare];
    const u32 bit = drive_bit(spare);
    if (data_drive_in_any_unit(spare)) {
        set_spare(spare, need.units, false);
        plan.now_data_drives |= bit;
    } else if (is_at_hand(spare) ? has_size_and_type(spare, need) : !serves_a_live_volume(need)) {
        plan.kept |= bit;
        plan.taken |= bit;
        return;
    } else if (is_at_hand(spare)) {
        plan.unfit |= bit;
    }
    plan.wanted |= bit;
}

bool is_unused_drive(unsigned drive)
{
    return is_at_hand(drive) && is_device_raid_mode(drive) && !drive_in_unit(drive, ANY_UNIT) &&
           !drive_in_old_unit(drive, ANY_UNIT);
}

bool box_keeps_paths_redundant(unsigned drive, const spare_need &need)
{
    const u8 box = drive_params[drive].box_index;
    if (box < MAX_BOXES && sas_enclosure[box].present && (sas_enclosure[box].flags & BOX_HAS_REDUNDANT_MODULES) &&
        sas_enclosure[box].num_io_module >= 2)
        return true;

    for (unsigned unit : bits_in(need.units))
        for (unsigned member = 0; member < MAX_DRIVES; member++)
            if ((drive_in_unit(member, unit) || drive_in_old_unit(member, unit)) &&
                drive_params[member].box_index == box)
                return true;
    return false;
}

bool suits(unsigned drive, const spare_need &need)
{
    return has_size_and_type(drive, need) &&
           (!need.redundant_path || !dual_domain_supported || box_keeps_paths_redundant(drive, need));
}

// The drive holds data: of a volume that isn't known here, whose rest may yet come, or an old copy that somebody kept.
// What a volume's own spare has is no such copy: it goes on standing in where it is now.
bool is_guest(const drive_ris_entry &entry)
{
    for (unsigned unit : units_in_use(entry.copy)) {
        const logical_data &volume = volume_account{entry.copy, unit}.layout();
        const bool is_our_spare = volume.spare_assignment_map.has(entry.drive_id) && find_volume(global_ris, volume);
        if ((good_indexes({entry.copy, unit}) & drive_bit(entry.drive_id)) && !is_our_spare)
            return true;
    }
    return false;
}

// The first of those that `rank` gives the lowest number, or NO_DRIVE.
template <typename Rank>
unsigned first_by(u32 indexes, Rank rank)
{
    unsigned best = NO_DRIVE;
    for (unsigned index : bits_in(indexes))
        if (best == NO_DRIVE || rank(index) < rank(best))
            best = index;
    return best;
}

u64 smallest_drive(unsigned drive)
{
    return drive_params[drive].blocks;
}

u64 largest_drive(unsigned drive)
{
    return ~smallest_drive(drive);
}

// The spare itself in another place, else a blank drive, and last one that carries another configuration.
unsigned find_drive_for(const spare_plan &plan, unsigned spare)
{
    const u32 suitable = ~(plan.taken | plan.guests) & drives_where([&](unsigned drive) {
        return is_unused_drive(drive) && suits(drive, plan.need[spare]);
    });
    const ris_device &recorded = global_ris->disk.device[spare];
    for (unsigned drive : bits_in(recorded.flags & RIS_DEVICE_SPARE ? suitable : 0))
        if (is_same_disk(global_ris, spare, drive))
            return drive;

    return first_by(suitable & (suitable & plan.blank ? plan.blank : plan.foreign), smallest_drive);
}

void assign(spare_plan &plan, unsigned spare, unsigned drive)
{
    // A drive that has been given to other volumes has left its former ones already.
    if (!(plan.taken & drive_bit(spare)))
        set_spare(spare, plan.need[spare].units, false);
    if (plan.unfit & drive_bit(drive))
        set_spare(drive, plan.need[drive].units, false);
    set_spare(drive, plan.need[spare].units, true);

    plan.taken |= drive_bit(drive);
    plan.wanted &= ~drive_bit(spare);
    plan.now_data_drives &= ~drive_bit(spare);
    swapped_cables |= IMPORT_DRIVES_MOVED;
}

// The largest needs choose first.
void assign_what_fits(spare_plan &plan, bool exchanging)
{
    for (u32 left = plan.wanted; left != 0;) {
        const unsigned spare = first_by(left, [&](unsigned each) { return ~plan.need[each].blocks; });
        left &= ~drive_bit(spare);

        const unsigned drive = find_drive_for(plan, spare);
        if (drive == NO_DRIVE)
            continue;
        assign(plan, spare, drive);
        if (exchanging)
            UART_Print(0, "   Spare at 0x%X re-assigned to volume map 0x%lx\n", drive, plan.need[spare].units);
    }
}

// Frees a spare that is large enough for an unmet need, when a free drive will do for its own volumes.
bool release_oversized_spare(spare_plan &plan)
{
    const unsigned unmet = first_by(plan.wanted, [&](unsigned each) { return plan.need[each].blocks; });
    const unsigned substitute = first_by(plan.free_drives(), largest_drive);
    if (unmet == NO_DRIVE || substitute == NO_DRIVE)
        return false;

    const u32 exchangeable = plan.kept & drives_where([&](unsigned spare) {
                                 return drive_params[spare].drive_present && suits(spare, plan.need[unmet]) &&
                                        suits(substitute, plan.need[spare]);
                             });
    const unsigned spare = first_by(exchangeable, largest_drive);
    if (spare == NO_DRIVE)
        return false;

    UART_Print(0, "Spare Exchange Attempt: Oversized spare 0x%X of volume map 0x%lx released\n", spare,
               plan.need[spare].units);
    set_spare(spare, plan.need[spare].units, false);
    plan.kept &= ~drive_bit(spare);
    plan.taken &= ~drive_bit(spare);
    plan.blank |= drive_bit(spare);
    plan.wanted |= drive_bit(spare);
    return true;
}

}  // namespace

unsigned MoveSpares(const drive_ris_entry *drives)
{
    spare_plan plan{};
    collect_needs(plan);
    for (unsigned spare = 0; spare < MAX_DRIVES; spare++)
        if (plan.need[spare].units != 0)
            judge_spare(plan, spare);
    if (plan.wanted == 0)
        return NO_DRIVE;

    UART_Print(0, "MoveSpares: spare drive reassignment triggered\n");
    const unsigned first_wanted = *bits_in(plan.wanted);
    for (unsigned drive : bits_in(drives_where(is_unused_drive)))
        if (const drive_ris_entry &entry = drives[drive]; !entry.selected)
            (!entry.copy ? plan.blank : is_guest(entry) ? plan.guests : plan.foreign) |= drive_bit(drive);

    assign_what_fits(plan, false);
    while (release_oversized_spare(plan))
        assign_what_fits(plan, true);

    if (plan.now_data_drives != 0) {
        swapped_cables |= IMPORT_DRIVES_MOVED;
        more_swapped_cables |= IMPORT_SPARE_UNRESOLVED;
    }
    return first_wanted;
}

}  // namespace tarvo
