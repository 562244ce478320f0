// Choosing spares and putting them in place.
#include "firmware/volumes/raid/state/spares.h"

#include <initializer_list>

#include "firmware/bkgnd/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

unit_requests sldd[MAX_UNITS];

namespace {

bool is_usable(unsigned drive)
{
    return is_at_hand(drive) && !drive_params[drive].offline;
}

// One spare can stand in for members of several volumes, as long as their areas on it are apart. A drive that an
// expansion is leaving holds data until the end.
bool area_is_taken(const logical_data *volume, unsigned spare)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        const logical_data *other = unit_cfg(unit);
        if (other->in_use() && spare_to_replaced_drive(other, spare) != NO_DRIVE &&
            overlapping_sectors(other, volume->offset_to_data, volume->blocks_per_drive))
            return true;
        if (drive_in_old_unit(spare, unit) &&
            overlapping_sectors(unit_old_cfg(unit), volume->offset_to_data, volume->blocks_per_drive))
            return true;
    }
    return false;
}

unsigned find_healthy_spare(const logical_data *volume, unsigned member)
{
    const unsigned spare = __find_available_spare(volume, member, SPARE_IN_SAME_BOX);
    return spare != NO_DRIVE ? spare : __find_available_spare(volume, member, 0);
}

// For a member that is gone, a spare that has predicted its own failure is better than none.
unsigned find_any_spare(const logical_data *volume, unsigned member)
{
    unsigned spare = find_healthy_spare(volume, member);
    for (const unsigned mode : {SPARE_EVEN_IF_FAILING | SPARE_IN_SAME_BOX, SPARE_EVEN_IF_FAILING})
        if (spare == NO_DRIVE)
            spare = __find_available_spare(volume, member, mode);
    return spare;
}

bool can_take_spares(unsigned unit)
{
    return unit_in_use(unit) && unit_cfg(unit)->volume_state != VOL_FAILED;
}

unsigned spare_for_failed_member(unsigned unit, unsigned member)
{
    const logical_data *volume = unit_cfg(unit);
    const bool wanted = can_take_spares(unit) && is_failed_without_substitute(volume, member);
    return wanted ? find_any_spare(volume, member) : NO_DRIVE;
}

unsigned spare_for_failing_member(unsigned unit, unsigned member)
{
    const logical_data *volume = unit_cfg(unit);
    const bool wanted = can_take_spares(unit) && (global_ris->ctlr.drive_cfg_flags & DRIVE_CFG_PREDICTIVE_SPARES) &&
                        volume->drive_state[member] == MEMBER_OK && drive_params[member].predictive_failure_logged &&
                        volume->spare_map[member] == member;
    return wanted ? find_healthy_spare(volume, member) : NO_DRIVE;
}

// The spare is set to MEMBER_REBUILD before it is mapped, here and in take_slot(). Requests read both without the lock,
// and must never find it in place and MEMBER_OK while it holds no data.
void stand_in(unsigned unit, unsigned member, unsigned spare)
{
    logical_data *volume = unit_cfg(unit);
    volume->set_member_state(spare, MEMBER_REBUILD);
    map_spare_drive(volume, member, spare);
    update_logical_unit_state(unit);
    if (!RPI_add_drive(spare, unit))
        rebuild_needed = 1;
}

// A failed volume keeps its member, with whose data it may come back. And a spare that already stands in for another
// member, of this volume or there of another, goes on doing so.
bool can_swap(const logical_data *volume, unsigned member, unsigned spare)
{
    return volume->volume_state != VOL_FAILED && volume->spare_map[member] == member && !area_is_taken(volume, spare);
}

void take_slot(logical_data *volume, unsigned member, unsigned spare, bool copy)
{
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        if (volume->drive_map[slot] != member)
            continue;
        volume->set_member_state(spare, MEMBER_REBUILD);
        if (copy)
            map_spare_drive(volume, spare, member);
        volume->drive_map[slot] = static_cast<u8>(spare);
        update_unit_to_array();
        return;
    }
}

// Gives the slot of a member that has predicted its failure to a roaming spare. Requests in flight were mapped to the
// member and would miss the spare, so host and background I/O are drained first.
bool swap_out_failing_member(unsigned unit, unsigned member)
{
    if (spare_for_failing_member(unit, member) == NO_DRIVE)
        return false;

    // Lines that stay dirty are no reason to keep a failing member: they are written to its successor.
    const standstill change(nullptr);
    const unsigned spare = spare_for_failing_member(unit, member);
    if (spare != NO_DRIVE)
        swap_data_spare_drive(member, spare, true);
    return spare != NO_DRIVE;
}

// If `spare_activation_state` isn't idle, another spin-up has been asked for meanwhile. The Parse task is then woken at
// the end of that one.
void wake_parse_task_for_spares()
{
    if (IoPathVars.spare_activation_state.replace(SPARE_ACTIVATION_IDLE, SPARE_ACTIVATION_REQUESTED))
        OS_event_flags_set(EVENT_PARSE);
}

spare_status_bits status_of_substitute(const logical_data *volume, unsigned member)
{
    const drive_parms &parms = drive_params[member];
    switch (volume->drive_state[volume->spare_map[member]]) {
    case MEMBER_OK:
        if (parms.predictive_failure_logged &&
            (parms.init_failure_reason == FAIL_PREDICTED || volume->drive_state[member] == MEMBER_OK))
            return SPARE_ACTIVE | SPARE_REBUILT | SPARE_PREDICTIVE_REBUILT;
        return SPARE_ACTIVE | SPARE_REBUILT;
    case MEMBER_FAILED:
        return SPARE_ACTIVE | SPARE_FAILED;
    default:
        return SPARE_ACTIVE;
    }
}

void refresh_spare_status(logical_data *volume)
{
    spare_status_bits status = volume->spare_status & (SPARE_ASSIGNED | SPARE_REBUILDING | SPARE_PREDICTIVE_REBUILDING);
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++)
        if (volume->occupant(slot) != volume->drive_map[slot])
            status |= status_of_substitute(volume, volume->drive_map[slot]);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (volume->spare_assignment_map.has(drive) &&
            global_ris->array_config.drive_status[drive] == DRIVE_STATUS_MISSING)
            status |= SPARE_FAILED;
    if (find_any_spare(volume, ANY_DRIVE) != NO_DRIVE)
        status |= SPARE_AVAILABLE;
    volume->spare_status = status;
}

}  // namespace

void activate_spare_needed(unsigned unit)
{
    sldd[unit].spin_up_spares = 1;
    IoPathVars.spare_activation_state = SPARE_ACTIVATION_SPIN_UP;
}

void offer_free_spares()
{
    for (unsigned unit : units_in_use())
        if (unit_cfg(unit)->volume_state == VOL_DEGRADED)
            activate_spare_needed(unit);
}

void service_spare_drives_spinup()
{
    if (!global_ris || !IoPathVars.spare_activation_state.replace(SPARE_ACTIVATION_SPIN_UP, SPARE_ACTIVATION_IDLE))
        return;

    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (!sldd[unit].spin_up_spares.exchange(0))
            continue;
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            if (spare_for_unit(drive, unit) && is_usable(drive) &&
                drive_params[drive].drive_spin_state != DRIVE_SPINNING)
                // A spare that didn't start fails its first command.
                (void)RequestDriveSpinUpOrDown(drive, true, nullptr, nullptr);
        sldd[unit].activate_spares = 1;
    }
    wake_parse_task_for_spares();
}

void service_activate_spare()
{
    if (!IoPathVars.spare_activation_state.replace(SPARE_ACTIVATION_REQUESTED, SPARE_ACTIVATION_IDLE))
        return;

    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (!sldd[unit].activate_spares.exchange(0) || !unit_in_use(unit))
            continue;
        if (unit_cfg(unit)->more_unit_flags & UNIT_ROAMING_SPARES)
            activate_roaming_spare(unit);
        else
            activate_spare(unit);
    }
    update_drive_leds_in_background();
}

void activate_spare(unsigned unit)
{
    interrupts_off lock;
    if (!can_take_spares(unit))
        return;

    const logical_data *volume = unit_cfg(unit);
    for (const auto choose_spare : {spare_for_failed_member, spare_for_failing_member}) {
        for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
            const unsigned member = volume->drive_map[slot];
            const unsigned spare = choose_spare(unit, member);
            if (spare != NO_DRIVE)
                stand_in(unit, member, spare);
        }
    }
}

void activate_roaming_spare(unsigned unit)
{
    if (current_task_id() != TASK_PARSE) {
        sldd[unit].activate_spares = 1;
        wake_parse_task_for_spares();
        return;
    }

    interrupts_off lock;
    if (!can_take_spares(unit))
        return;

    const logical_data *volume = unit_cfg(unit);
    bool swapped = false;
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        const unsigned spare = spare_for_failed_member(unit, member);
        if (spare != NO_DRIVE) {
            swap_data_spare_drive(member, spare, false);
            swapped = true;
        }
    }
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++)
        swapped |= swap_out_failing_member(unit, volume->drive_map[slot]);

    if (swapped) {
        rebuild_needed = 1;
        save_ris();
    }
}

unsigned __find_available_spare(const logical_data *volume, unsigned member, unsigned mode)
{
    const bool same_box = (mode & SPARE_IN_SAME_BOX) && member != ANY_DRIVE && pal_device(member).External;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        if (!volume->spare_assignment_map.has(drive) || !is_usable(drive))
            continue;
        if (same_box && drive_params[drive].box_index != drive_params[member].box_index)
            continue;
        if (!(mode & SPARE_EVEN_IF_FAILING) && drive_params[drive].predictive_failure_logged)
            continue;
        if (!area_is_taken(volume, drive))
            return drive;
    }
    return NO_DRIVE;
}

void swap_data_spare_drive(unsigned member, unsigned spare, bool copy)
{
    interrupts_off lock;
    u64 units = 0;
    for (unsigned unit : units_in_use()) {
        if (!spare_for_unit(spare, unit))
            continue;
        units |= unit_bit(unit);
        unit_cfg(unit)->spare_assignment_map.remove(spare);

        if (can_swap(unit_cfg(unit), member, spare))
            take_slot(unit_cfg(unit), member, spare, copy);
    }

    // No drive may be a member of one volume and a spare of another: the next start would refuse such a record.
    const bool is_free = !data_drive_in_any_unit(member);
    for (unsigned unit : bits_in(units)) {
        unit_cfg(unit)->spare_assignment_map.set(member, is_free);
        (void)RPI_add_drive(spare, unit);  // the members' states are settled already
        update_logical_unit_state(unit);
    }
}

void map_spare_drive(logical_data *volume, unsigned member, unsigned drive)
{
    volume->spare_map[member] = static_cast<u8>(drive);
    global_ris->array_config.spare_replaces[drive] = static_cast<u8>(member);
    update_unit_to_array();
}

void update_spare_status(unsigned unit)
{
    interrupts_off lock;
    if (!global_ris)
        return;
    for (unsigned each = 0; each < MAX_UNITS; each++)
        if (each == unit || (unit == ANY_UNIT && unit_in_use(each)))
            refresh_spare_status(unit_cfg(each));
}

bool is_failed_without_substitute(const logical_data *volume, unsigned member)
{
    return volume->drive_state[member] == MEMBER_FAILED && volume->spare_map[member] == member;
}

unsigned spare_to_replaced_drive(const logical_data *volume, unsigned drive)
{
    for (unsigned slot = 0; slot < volume->physical_drive_count; slot++) {
        const unsigned member = volume->drive_map[slot];
        if (member != drive && volume->spare_map[member] == drive)
            return member;
    }
    return NO_DRIVE;
}

bool inactive_spare(unsigned drive)
{
    return spared(drive) && !drive_in_unit(drive, ANY_UNIT) && !drive_in_old_unit(drive, ANY_UNIT);
}

}  // namespace tarvo
