// The table of drive records: presence and link rates.
#include "firmware/records/drives/drive.h"

#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

drive_parms *drive_params;

void drive_init()
{
    UART_Print(0, "Initializing drive parameters (entries=%u size=%zu)...\n", MAX_DRIVES,
               MAX_DRIVES * sizeof(drive_parms));
    drive_params = mem_alloc_zeroed<drive_parms>(MEM_LPRAM, MEM_NO_WAIT, MAX_DRIVES);
    sob_passfail(!drive_params, "Drive parameter initialization\n\n");
    if (!drive_params) {
        LOCKUP(LU_MEM_ZLPALLOC_FAILED, 0, nullptr);
    }
}

bool disk_has_link(unsigned drive)
{
    const PALDeviceInfo &device = pal_device(drive);
    return drive_params[drive].drive_present ||
           (device.DevPresStatus && is_sas_or_sata(device) && !drive_params[drive].non_disk_device_present);
}

u32 drive_bay_word(unsigned drive)
{
    return event_bay_word(drive_params[drive].box_index, drive_params[drive].phys_bay_in_box);
}

void log_drive_event(event_id event, unsigned drive)
{
    _log_event(event, drive, configured(drive), spared(drive), drive_bay_word(drive));
}

void log_drive_event(event_id event, unsigned drive, u32 reason)
{
    _log_event(event, drive, reason, configured(drive), spared(drive), drive_bay_word(drive));
}

void drive_set_serial_number(unsigned drive, const char *text, size_t length)
{
    auto &serial = drive_params[drive].serial_number;
    interrupts_off lock;
    memset(serial, 0, sizeof(serial));
    memcpy(serial, text, std::min(length, sizeof(serial)));
}

void drive_refuse(unsigned drive, failure_reason reason, const char *why)
{
    drive_params[drive].drive_present = 0;
    drive_params[drive].init_failure_reason = reason;
    if (why)
        drive_set_serial_number(drive, why, strlen(why));
}

size_t leading_blanks(const char *text, size_t length)
{
    return std::find_if(text, text + length, [](char c) { return c != ' '; }) - text;
}

bool drive_direct_attached(unsigned drive)
{
    return drive < PALMGR.MaxDirectAttachDevices;
}

unsigned drive_present_count()
{
    return static_cast<unsigned>(std::count_if(drive_params, drive_params + PALMGR.MaxDrivesOnCtlr,
                                               [](const drive_parms &params) { return params.drive_present != 0; }));
}

bool drive_is_ssd(unsigned drive)
{
    return drive_params[drive].drive_present && drive_params[drive].rpm == RPM_SOLID_STATE;
}

bool drive_was_hot_added()
{
    return std::any_of(drive_params, drive_params + MAX_DRIVES,
                       [](const drive_parms &params) { return params.drive_present && params.hot_added; });
}

bool device_get_connector_index(unsigned drive, u8 *connector)
{
    if (!connector || drive >= PALMGR.MaxDrivesOnCtlr || pal_device(drive).ActivePath >= PAL_MAX_PATHS)
        return false;

    *connector = active_path(pal_device(drive)).connector_number;
    return true;
}

}  // namespace tarvo
