// Changing a volume's state, and keeping what is derived from the configuration in step with it.
#include "firmware/volumes/ris/ris_update.h"

#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/base/checksum.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/cache/hooks.h"
#include "firmware/commands/hooks.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/rtc.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/abilities.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

// Changes volume states and refreshes what follows from the configuration: array numbers, the
// table of devices, path flags, the do-not-remove light and the cache tables. Most functions walk
// the units in use in the global record and write their results back into it or into the tables
// below. Work that must not be seen half done runs with interrupts off. After a change of
// configuration, callers run the updates that it affects, since these tables don't follow the
// record by themselves.
shared<u16> unit_to_array[MAX_UNITS];
u16 drive_to_array[MAX_DRIVES];
shared<bool> disable_vol_state_change_log;

namespace {

void update_device_entry(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    // A configured drive that is missing keeps its old entry, because its identity, box and bay
    // are what a returning or replacement drive is compared with.
    if (!is_at_hand(drive) && configured(drive))
        return;

    // The entry says whose the record's erase word is.
    erase_follow_disk(drive);
    ris_device &entry = global_ris->disk.device[drive];
    ris_device_bits flags = bit_if(configured(drive), RIS_DEVICE_CONFIGURED) | bit_if(spared(drive), RIS_DEVICE_SPARE);
    // Cleared first so that nothing of an earlier device remains, neither when no device is
    // present nor behind a WWN that is shorter than the field.
    memset(entry.identity, 0, sizeof entry.identity);
    // A drive with a sanitize type set is entered as a present disk even while `drive_present` is
    // false.
    if (params.drive_present || params.sanitize_type != SANITIZE_TYPE_NONE) {
        memcpy(entry.identity, params.serial_number, sizeof entry.identity);
        flags |= RIS_DEVICE_DISK_PRESENT;
    } else if (params.non_disk_device_present) {
        memcpy(entry.identity, active_path(pal_device(drive)).WWN, PAL_WWN_BYTES);
        flags |= RIS_DEVICE_OTHER_PRESENT;
    }
    entry.device_type = pal_device(drive).DeviceType;
    entry.box_index = params.box_index;
    entry.bay = params.phys_bay_in_box;
    entry.flags = flags;
}

// True when the change is one that the record should be saved for.
bool update_redundant_path_flags(logical_data *layout, bool forced)
{
    // The flags of a volume that is down stay as they were.
    if (is_down(layout->volume_state))
        return false;

    const redundant_path_bits flags = layout->redundant_path_flags;
    if (all_have_redundant_path(layout)) {
        layout->redundant_path_flags = PATHS_REDUNDANT;
        return flags != PATHS_REDUNDANT;
    }
    // A volume that wasn't marked as redundant has nothing to lose, so a single path there is no
    // change.
    if (!(flags & PATHS_REDUNDANT))
        return false;
    layout->redundant_path_flags = PATHS_REDUNDANCY_LOST;
    // In a forced update the loss is recorded in the flags but not reported as a change.
    return !forced;
}

bool depends_on(const logical_data &layout, unsigned drive)
{
    // The volume depends on a good drive that it can't do without. The membership test comes
    // first, so that the RAID level is asked about its own drives alone.
    return (drive_in_layout(&layout, drive) || layout.spare_assignment_map.has(drive)) &&
           layout.drive_state[drive] == MEMBER_OK &&
           !raid_api[layout.fault_tolerance_mode].drive_redundancy(drive, &layout);
}

}  // namespace

void log_volume_state_change(unsigned unit, volume_state_code from, volume_state_code to)
{
    _log_event(EVENT_VOLUME_STATE_CHANGED, unit, code_of(from), code_of(to), unit_cfg(unit)->spare_status.get().bits);
}

volume_state_code change_volume_state(unsigned unit, volume_state_code state)
{
    interrupts_off lock;
    logical_data *layout = unit_cfg(unit);

    // Store the state first: logging the event can release the global lock, and a change made in that moment must not
    // be overwritten by this one.
    const volume_state_code previous = layout->set_volume_state(state);
    // The state is read back through get_logical_data, and this runs even if the state hasn't
    // changed, so a volume that is failed or unused has its writing ended either way.
    if (const volume_state_code now = get_logical_data(unit)->volume_state; now == VOL_FAILED || now == VOL_UNUSED)
        end_writing(unit);
    if (previous == state)
        return previous;
    // The rebuild error flags have a meaning only while the volume is degraded or waiting for a
    // rebuild. Entering another state drops them.
    if (state != VOL_DEGRADED && state != VOL_NEEDS_REBUILD)
        layout->unit_flags &= ~(UNIT_REBUILD_READ_ERROR | UNIT_REBUILD_WRITE_ERROR);

    if (!disable_vol_state_change_log)
        log_volume_state_change(unit, previous, state);
    if (state != VOL_OK)
        print_ris(unit);
    return previous;
}

void set_media_exchanged(unsigned unit, bool exchanged)
{
    if (unit < MAX_UNITS)
        sldd[unit].media_exchanged = exchanged;
}

void set_unsupported_configs()
{
    for (unsigned unit : units_in_use()) {
        for_each_layout(global_ris.get(), unit, [](logical_data &layout) {
            // The flag is cleared as well as set, so that a repeated call corrects an earlier
            // answer when what the controller supports has changed.
            if (controller_supports_fault_tolerance(layout.fault_tolerance_mode))
                layout.miscellaneous_unit_flags &= ~UNIT_NOT_SUPPORTED;
            else
                layout.miscellaneous_unit_flags |= UNIT_NOT_SUPPORTED;
        });
    }
}

void update_last_unit_in_use()
{
    if (!global_ris)
        return;

    // The counts must be renewed before the volume flags are updated from the record.
    recount_units(global_ris);
    pms_update_vol_flags();
}

void update_unit_to_array()
{
    interrupts_off lock;
    // Both tables are emptied and refilled under the lock, since a reader in between would find
    // units without an array.
    for (shared<u16> &array : unit_to_array)
        array = NO_ARRAY;
    for (u16 &array : drive_to_array)
        array = NO_ARRAY;

    // Numbers are given in order of each array's first unit. If units 0 and 1 share drives 0 to 3
    // and unit 2 has drives 4 and 5, the units get 0, 0, 1 and the drives 0, 0, 0, 0, 1, 1.
    // Deleting a unit may renumber the arrays, so the numbers shouldn't be kept across a call.
    u16 next_array = 0;
    for (unsigned unit : units_in_use()) {
        if (unit_to_array[unit] != NO_ARRAY)
            continue;
        for (unsigned other : units_in_use())
            if (matching_drive_map(unit, other))
                unit_to_array[other] = next_array;
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
            if (drive_in_unit(drive, unit))
                drive_to_array[drive] = next_array;
        next_array++;
    }
}

void update_configured_drive_count()
{
    global_ris->array_config.configured_drive_count = static_cast<u8>(count_bits(configured_drives(global_ris)));
}

void update_dev_tbl_in_ris(unsigned drive)
{
    interrupts_off lock;
    // ANY_DRIVE renews the whole table; another number renews at most one entry. Without a record
    // the loop doesn't start.
    for (unsigned each = 0; global_ris && each < MAX_DRIVES; each++)
        if (drive == each || drive == ANY_DRIVE)
            update_device_entry(each);
}

bool is_same_disk(const ris *record, unsigned index, unsigned drive)
{
    const ris_device &device = record->disk.device[index];
    return memcmp(device.identity, drive_params[drive].serial_number, sizeof device.identity) == 0;
}

unsigned index_of_same_disk(const ris_disk &other, unsigned drive)
{
    interrupts_off lock;
    const auto &identity = global_ris->disk.device[drive].identity;
    // An entry without identity gives NO_DRIVE at once. Otherwise it would match the first empty
    // entry in the other table.
    for (unsigned index = 0; index < MAX_DRIVES && !is_buffer_zero(identity, sizeof(identity)); index++)
        if (memcmp(other.device[index].identity, identity, sizeof(identity)) == 0)
            return index;
    return NO_DRIVE;
}

void clear_dev_entry_in_ris(unsigned drive)
{
    if (global_ris && drive < MAX_DRIVES)
        global_ris->disk.device[drive].flags &= ~(RIS_DEVICE_DISK_PRESENT | RIS_DEVICE_OTHER_PRESENT);
}

bool update_logical_unit_redundant_path_flags(bool forced, unsigned unit)
{
    interrupts_off lock;
    if (!global_ris || !(forced || (PALMGR.Flags & PALMGR_PATHS_CHANGED)))
        return false;
    PALMGR.Flags &= ~PALMGR_PATHS_CHANGED;

    bool changed = false;
    for (unsigned each : units_in_use())
        if (unit == each || unit == ANY_UNIT)
            changed |= update_redundant_path_flags(unit_cfg(each), forced);

    // A forced update doesn't ask for a save; its caller has the return value to go by.
    if (changed && !forced)
        save_ris_needed = true;
    return changed;
}

void ris_clear_redundant_path_fields()
{
    global_ris->ctlr.device_path_selection_method = 0;
    for (unsigned unit : units_in_use())
        for_each_layout(global_ris.get(), unit, [](logical_data &layout) { layout.redundant_path_flags.clear(); });
}

bool all_have_redundant_path(const logical_data *layout)
{
    // Members and spares are gathered in one mask, so a drive that is both is looked at once.
    u32 drives = layout->spare_assignment_map.mask();
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        drives |= drive_bit(layout->occupant(slot));

    for (unsigned drive : bits_in(drives))
        if (drive_params[drive].drive_present && pal_device(drive).PathsPresent < 2)
            return false;
    return true;
}

void update_do_not_remove_status(unsigned drive)
{
    interrupts_off lock;
    bool needed = false;
    // One layout that depends on the drive is enough, and both the light's setting and its
    // clearing come from this one result.
    for (unsigned unit : units_in_use())
        for_each_layout(global_ris.get(), unit,
                        [&](const logical_data &layout) { needed = needed || depends_on(layout, drive); });
    drive_params[drive].led.do_not_remove = needed;
}

void ris_track_configuration_change(u32 signature)
{
    interrupts_off lock;
    ris_array &array = global_ris->array_config;
    // A signature of 0 keeps the present one, while the time of the change is renewed in either
    // case. Both must be in the record before the signature is written to the cache memory.
    if (signature != 0)
        array.config_signature = signature;
    array.last_cfg_chg_time[0] = rtc_ymd;
    array.last_cfg_chg_time[1] = rtc_hms;
    // The change stands whether or not the cache memory has taken the signature.
    (void)write_config_signature();
}

void rebuild_cache_tables()
{
    // The change of configuration stands without new tables: the old ones serve on.
    if (global_ris->ctlr.cache_flags & CACHE_FLAG_CONFIGURED)
        (void)initialize_cache_from_record();
}

}  // namespace tarvo
