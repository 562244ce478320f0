// Saving tray records. Two things must hold: a disk's first real failure is never overwritten, and no carrier gets the
// record of another disk. A carrier is known only by its bay, so it is written only while its disk has not left.
#include "firmware/drives/encl/carrier/tray_save.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <utility>

#include "firmware/base/bit_set.h"
#include "firmware/base/checksum.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/encl/carrier/tray_contents.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

// Under the global lock.
struct tray_note {
    std::optional<VC_TRAY_DATA> draft;
    u32 departures;
};
tray_note notes[MAX_DRIVES];

// A bit for each drive that may have a draft. The background task looks at it on every pass, without the lock.
shared<u32> noted_drives;

// ---- What may be written over what.

// Whether the reason says more about the disk's surroundings than about the disk.
bool can_failure_data_be_overwritten(failure_reason reason)
{
    static constexpr failure_reason reasons[] = {
        FAIL_NONE,         FAIL_TOO_SMALL_AT_LOAD,      FAIL_TOO_SMALL_AT_HOT_PLUG,
        FAIL_NOT_A_DISK,   FAIL_WRONG_TYPE_AT_HOT_PLUG, FAIL_WRONG_TYPE_AT_LOAD,
        FAIL_ADAPTER,      FAIL_WITHOUT_SELF_TEST,      FAIL_NO_LINK,
        OFFLINE_FOR_ERASE, OFFLINE_TOO_SMALL,           OFFLINE_WRONG_TYPE,
        FAIL_AFTER_ERASE};
    return std::ranges::count(reasons, reason) != 0;
}

// `kept` is protected, or will be when it has been written.
bool may_replace(const tray_controller_info &kept, const tray_controller_info &newer, bool same_reason_too)
{
    if (newer.save_reason != TRAY_SAVE_FAILURE)
        return false;
    if (kept.save_reason != TRAY_SAVE_FAILURE)
        return true;
    return can_failure_data_be_overwritten(kept.drive_failure_reason_code) &&
           (same_reason_too || kept.drive_failure_reason_code != newer.drive_failure_reason_code);
}

bool records_are_wanted()
{
    return !IoPathVars.all_connectors_hba || !(nvram_certification_flag() || nvram_ssp_initiator_flag());
}

// ---- One save.

enum class save_end { done, no_registers, no_old_record, not_written, not_protected };

// `is_still_there` is asked before each step that changes the carrier.
template <typename Check>
save_end save(VC_TRAY_DATA record, u32 box, carrier_route carrier, bool same_reason_too, Check is_still_there)
{
    const tray_save_reason why = record.ctrl_info.save_reason;
    carrier_registers registers;
    if (!get_vexal_carrier_registers(carrier, &registers))
        return save_end::no_registers;
    if (registers.write_protect && why != TRAY_SAVE_FAILURE)
        return save_end::done;

    VC_TRAY_DATA stored = {};
    if (!get_tray_data(carrier, &stored, 0, sizeof stored))
        return save_end::no_old_record;
    if (registers.write_protect && !may_replace(stored.ctrl_info, record.ctrl_info, same_reason_too))
        return save_end::done;

    record.vc_firmware_version = registers.application_version;
    record.encl_info = enclosure_data(box, carrier);
    record.check_sum = static_cast<u8>(-calculate_byte_checksum(&record, sizeof record));
    if (why == TRAY_SAVE_INSTALLED && memcmp(&stored, &record, sizeof record) == 0)
        return save_end::done;

    if (registers.write_protect && !(is_still_there() && vexal_carrier_write_protect(carrier, false)))
        return save_end::not_written;
    if (!(is_still_there() && put_tray_data(carrier, &record, 0, sizeof record)))
        return save_end::not_written;
    if (why != TRAY_SAVE_INSTALLED && !(is_still_there() && vexal_carrier_write_protect(carrier, true)))
        return save_end::not_protected;
    return save_end::done;
}

void report_write(const char *caller, save_end end)
{
    if (end == save_end::not_written)
        sob_alert("%s: could not save tray data\n", caller);
    else if (end == save_end::not_protected)
        sob_alert("%s: could not write protect tray data\n", caller);
}

// ---- A drive's note.

// The port layer knows of a departure well before the PAL_EVENT task has handled it. While the host holds hot-plug
// events that task never does, and a scan just puts the successor into the drive's record.
bool disk_has_left(u32 drive, const tray_target_info &disk)
{
    if (disk.info_type == TRAY_TARGET_NOT_FOUND)
        return false;
    if (!pal_device(drive).DevPresStatus || pal_device(drive).DevState.has(DEV_REMOVED))
        return true;
    return disk.info_type == TRAY_TARGET_STANDARD &&
           memcmp(disk.serial_number, drive_params[drive].serial_number, sizeof disk.serial_number) != 0;
}

tray_note take_note(u32 drive)
{
    interrupts_off lock;
    return {std::exchange(notes[drive].draft, std::nullopt), notes[drive].departures};
}

void write_note(u32 drive)
{
    constexpr const char *CALLER = "save_vexal_carrier_tray_data";
    const tray_note note = take_note(drive);
    if (!note.draft)
        return;
    const failure_reason reason = note.draft->ctrl_info.drive_failure_reason_code;
    const auto is_still_there = [&] {
        interrupts_off lock;
        return notes[drive].departures == note.departures && !disk_has_left(drive, note.draft->target_info);
    };
    if (!is_still_there())
        return;

    const save_end end =
        save(*note.draft, drive_params[drive].box_index, carrier_of_drive(drive), false, is_still_there);
    if (end == save_end::no_registers)
        sob_info("%s: could not get eeprom_wr_protect value for D%03u (FR=%u)\n", CALLER, drive, reason);
    else if (end == save_end::no_old_record)
        sob_alert("%s: Could not read tray data, D%03u\n", CALLER, drive);
    report_write(CALLER, end);
}

}  // namespace

// The carrier of a disk that has been pulled has gone with it.
void save_vexal_carrier_tray_data(u32 drive, failure_reason reason, tray_save_reason why)
{
    interrupts_off lock;
    if (!records_are_wanted() || carrier_of_drive(drive).kind == carrier_route::NOWHERE || reason == FAIL_HOT_REMOVED)
        return;

    const VC_TRAY_DATA draft = draft_tray_record(drive, reason, why);
    std::optional<VC_TRAY_DATA> &waiting = notes[drive].draft;
    if (!waiting || waiting->ctrl_info.save_reason == TRAY_SAVE_INSTALLED ||
        may_replace(waiting->ctrl_info, draft.ctrl_info, false))
        waiting = draft;
    noted_drives |= 1u << drive;
}

void save_smtd_all_drives()
{
    for (u32 drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++)
        save_vexal_carrier_tray_data(drive, FAIL_NONE, TRAY_SAVE_INSTALLED);
}

void forget_tray_note(u32 drive)
{
    interrupts_off lock;
    notes[drive].draft.reset();
    notes[drive].departures++;
}

void write_noted_tray_records()
{
    assert_in_task(TASK_BKGND);
    // A scan authenticates the carriers anew, and meanwhile none can be reached.
    if (is_device_scan_in_progress())
        return;
    for (const unsigned drive : bits_in(noted_drives.exchange(0)))
        write_note(drive);
}

void save_vc_tray_data_inst_not_found(u32 box, u32 bay)
{
    if (!records_are_wanted())
        return;
    const save_end end = save(draft_tray_record_of_bay(box, static_cast<u8>(bay)), box, carrier_in_bay(box, bay), true,
                              [] { return true; });
    if (end == save_end::no_registers)
        sob_info("%s: could not get eeprom_wr_protect value for box_index = D%03u bay = D%03u\n", __func__, box, bay);
    else if (end == save_end::no_old_record)
        sob_alert("save_vexal_carrier_tray_data: Could not read tray data box_index = %d bay = %d\n", box, bay);
    report_write(__func__, end);
}

}  // namespace tarvo
