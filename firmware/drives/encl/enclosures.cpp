#include "firmware/drives/encl/enclosures.h"

#include "firmware/drives/encl/box_parts.h"
#include "firmware/drives/encl/cabling.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"
#include "firmware/drives/encl/ses/ses_inventory.h"
#include "firmware/drives/encl/ses/ses_setup.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"

namespace tarvo {
namespace {

// Until a backplane claims it, a drive's bay follows from its phy.
void take_drives_out_of_boxes()
{
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++) {
        drive_params[drive].box_index = NO_BOX;
        drive_params[drive].phys_bay_in_box = static_cast<u8>(drive + 1);
    }
    for (u32 drive = 0; drive < PALMGR.MaxDrivesOnCtlr; drive++) {
        const PALDeviceInfo &device = pal_device(drive);
        const bool is_outside = device.External && (device.Flags & DEV_FLAG_DIRECT_ATTACHED);
        if (device.DevPresStatus && (is_outside || drive >= PALMGR.MaxDirectAttachDevices)) {
            drive_params[drive].box_index = NO_BOX;
            drive_params[drive].phys_bay_in_box = 0;
        }
    }
}

}  // namespace

void clear_sas_enclosures()
{
    for (box_record &box : sas_enclosure)
        free_box(box);
}

void initialize_sas_enclosures()
{
    clear_sas_enclosures();
    take_drives_out_of_boxes();
    init_i2c_enclosure();
    init_ses_enclosures();

    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        if (drive_params[drive].drive_present && drive_params[drive].box_index == NO_BOX)
            drive_params[drive].drive_installed = 1;
    update_box_cabling_status();

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        if (!drive_params[drive].drive_installed)
            continue;
        if (drive >= PALMGR.MaxDirectAttachDevices)
            ses_check_authentication(drive);
        note_carrier(drive);
    }
    read_backplanes_behind_expanders();
    for (u32 box = 0; box < MAX_BOXES; box++)
        rewrite_box_leds(box);
}

void note_carrier(unsigned drive)
{
    const carrier_state state = drive_params[drive].authentic_qv_vexal_carrier;
    if (state == CARRIER_NOT_AUTHENTIC || state == CARRIER_NOT_ANSWERING)
        log_drive_event(EVENT_DRIVE_NOT_AUTHENTIC, drive, state);
    else
        save_vexal_carrier_tray_data(drive, FAIL_NONE, TRAY_SAVE_INSTALLED);
}

}  // namespace tarvo
