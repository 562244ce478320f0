// Stand-in: drive carriers. None is ever spoken to, so their disks have bays but no LEDs.
#include "firmware/drives/encl/carrier/carrier_box.h"
#include "firmware/drives/encl/i2c_backplane/backplane.h"

namespace tarvo {

void set_authen_data(u8 key_index, const u8 *challenge, const u8 *response) {}

void set_default_authen_data() {}

void init_vc_enclosure(u32 first_drive, u32 group, u32 box) {}

void vc_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    drive_parms &record = drive_params[drive];
    record.box_index = NO_BOX;
    record.phys_bay_in_box = static_cast<u8>(drive + 1);
    record.drive_installed = change == ENCLOSURE_DEVICE_ADDED;
}

bool vexal_carrier_set_led_state(u32 drive, bay_leds leds)
{
    return true;
}

bool vc_authenticate_without_drive(u32 drive, u32 handle)
{
    return false;
}

void vc_check_for_new_dead_drive(u32 drive) {}

void save_vexal_carrier_tray_data(u32 drive, failure_reason reason, u32 save_reason) {}

}  // namespace tarvo
