// What a drive must offer to serve a volume, and taking a drive out of service and back.
#include "firmware/volumes/ris/replacement.h"

#include <algorithm>

#include "firmware/drives/encl/drive_leds.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

bits_in units_served_by(unsigned drive)
{
    u64 units = 0;
    for (unsigned unit : units_in_use())
        if (drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit) || spare_for_unit(drive, unit))
            units |= unit_bit(unit);
    return bits_in(units);
}

void report_invalid_rule()
{
    sob_alert("Invalid drive type in logical.\n");
}

bool was_in_bay(unsigned missing, u8 box, u8 bay, bool by_record)
{
    if (by_record)
        return global_ris->disk.device[missing].box_index == box && global_ris->disk.device[missing].bay == bay;
    return drive_params[missing].box_index == box && drive_params[missing].phys_bay_in_box == bay;
}

void fail_in_every_unit(unsigned drive)
{
    for (unsigned unit : units_served_by(drive))
        require_save_before_writes(unit);
    for (logical &entry : global_ris->array_config.logical) {
        entry.cfg.set_member_state(drive, MEMBER_FAILED);
        entry.old_cfg.set_member_state(drive, MEMBER_FAILED);
    }

    for (unsigned unit : units_served_by(drive)) {
        sldd[unit].held[drive] = AGE_UNKNOWN;  // it may be back with other contents
        sldd[unit].catching_up &= ~drive_bit(drive);
        if (unit_cfg(unit)->volume_state != VOL_LOOSE_CABLE)
            update_logical_unit_state(unit);
        if (drive_in_unit(drive, unit))
            activate_spare_needed(unit);
    }
}

failure_reason reason_to_stay_offline(unsigned drive)
{
    if (!valid_replacement_type(drive))
        return OFFLINE_WRONG_TYPE;
    return valid_replacement_size(drive, nullptr) ? FAIL_NONE : OFFLINE_TOO_SMALL;
}

}  // namespace

bool DriveTypeCompatibilityCheck(unsigned drive, drive_type_rule rule)
{
    const bool sas = pal_device(drive).DeviceType == PAL_DEV_SAS;
    const bool sata = pal_device(drive).DeviceType == PAL_DEV_SATA;
    const bool ssd = drive_params[drive].rpm == RPM_SOLID_STATE;

    switch (rule) {
    case DRIVE_RULE_NONE:
    case DRIVE_RULE_ANY:
        return true;
    case DRIVE_RULE_SAS_HDD:
        return sas && !ssd;
    case DRIVE_RULE_SATA_HDD:
        return sata && !ssd;
    case DRIVE_RULE_SSD:
        return ssd;
    case DRIVE_RULE_SAS_SSD:
        return sas && ssd;
    case DRIVE_RULE_SATA_SSD:
        return sata && ssd;
    case DRIVE_RULE_SAS:
        return sas;
    case DRIVE_RULE_SATA:
        return sata;
    default:
        report_invalid_rule();
        return false;
    }
}

drive_type_rule drive_type_rule_of(unsigned drive)
{
    const bool ssd = drive_params[drive].rpm == RPM_SOLID_STATE;
    if (pal_device(drive).DeviceType == PAL_DEV_SAS)
        return ssd ? DRIVE_RULE_SAS_SSD : DRIVE_RULE_SAS_HDD;
    return ssd ? DRIVE_RULE_SATA_SSD : DRIVE_RULE_SATA_HDD;
}

bool valid_replacement_type(unsigned drive)
{
    for (unsigned unit : units_served_by(drive)) {
        const drive_type_rule rule = unit_cfg(unit)->drive_type_mix_allowance;
        if (rule == DRIVE_RULE_NONE)
            report_invalid_rule();
        if (rule == DRIVE_RULE_NONE || !DriveTypeCompatibilityCheck(drive, rule))
            return false;
    }
    return true;
}

bool valid_replacement_size(unsigned drive, u64 *blocks_needed)
{
    u64 needed = 0;
    for (unsigned unit : units_served_by(drive)) {
        if (drive_in_unit(drive, unit) || spare_for_unit(drive, unit))
            needed = std::max(needed, unit_cfg(unit)->drive_blocks_needed());
        if (drive_in_old_unit(drive, unit))
            needed = std::max(needed, unit_old_cfg(unit)->drive_blocks_needed());
    }
    if (blocks_needed)
        *blocks_needed = needed;
    return drive_params[drive].blocks >= needed;
}

unsigned search_for_missing_drive_replacement(unsigned drive, unsigned bay)
{
    interrupts_off lock;
    const u8 box = drive_params[drive].box_index;
    const u8 wanted_bay = bay != 0 ? static_cast<u8>(bay) : drive_params[drive].phys_bay_in_box.get();

    for (unsigned missing : bits_in(configured_drives(global_ris) & ~drive_bit(drive))) {
        if (missing >= PALMGR.MaxDrivesOnCtlr || drive_params[missing].drive_present ||
            !was_in_bay(missing, box, wanted_bay, bay == 0))
            continue;

        UART_Print(0, "D%03u moved to matching replacement index for missing drive at position D%03u\n", drive,
                   missing);
        if (missing == 0)
            break;
        PAL_MGR_MoveDevice(drive, missing);
        return missing;
    }
    return drive;
}

void drive_go_offline(unsigned drive, failure_reason reason)
{
    UART_Print(0, "Taking drive offline: D%03u - offline reason code 0x%02X\n", drive, reason);
    interrupts_off lock;

    drive_parms &params = drive_params[drive];
    if (params.drive_present) {
        log_drive_event(EVENT_DRIVE_OFFLINE, drive, reason);
        params.offline = reason;
        params.init_failure_reason = reason;
    }

    if (global_ris)
        fail_in_every_unit(drive);
    if (configured(drive)) {
        if (ris_load_complete)
            save_ris();
        update_drive_leds_in_background();
    }
    update_drive_leds(drive);
}

void drive_go_online(unsigned drive)
{
    interrupts_off lock;
    drive_parms &params = drive_params[drive];
    if (!params.drive_present || !params.offline)
        return;

    if (const failure_reason reason = reason_to_stay_offline(drive); reason != FAIL_NONE) {
        params.init_failure_reason = reason;
        global_ris->array_config.drive_failure_reason[drive] = reason;
        return;
    }

    params.offline = FAIL_NONE;
    log_drive_event(EVENT_DRIVE_ONLINE, drive, params.init_failure_reason);
    if (!configured(drive))
        return;

    global_ris->array_config.remap_data.remapped_blocks[drive] = 0;
    for (unsigned unit : units_served_by(drive)) {
        // A unit that waits for its expansion is rebuilt in the layout that it still lies in.
        if (drive_in_old_unit(drive, unit))
            unit_old_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);
        if (drive_in_unit(drive, unit) || spare_for_unit(drive, unit)) {
            if (drive_being_rebuilt(drive))
                unit_cfg(unit)->set_volume_state(VOL_NEEDS_REBUILD);
            unit_cfg(unit)->set_member_state(drive, MEMBER_REBUILD);
        }
        update_logical_unit_state(unit);
        if (spare_for_unit(drive, unit))
            activate_spare_needed(unit);
    }
    save_ris();
    rebuild_needed = true;
}

}  // namespace tarvo
