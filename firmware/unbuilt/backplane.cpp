// Stand-in: the I2C backplanes. None of their devices is ever used.
#include "firmware/drives/encl/i2c_backplane/backplane.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

void i2c_backplane_init()
{
    for (u32 drive = 0; drive < PALMGR.MaxDirectAttachDevices; drive++)
        drive_params[drive].i2c_device_id = NO_BACKPLANE_HANDLE;
}

// A backplane that can't be read counts as one for 6 Gbit/s.
void discover_sas_backplanes(u8 *no_backplane_map, u8 *map_6g, u8 *map_12g)
{
    constexpr u8 ALL_GROUPS = (1 << MAX_I2C_SIGNAL_GROUPS) - 1;
    *map_6g = static_cast<u8>(board_get_int_bp_presence_map());
    *map_12g = 0;
    *no_backplane_map = ALL_GROUPS & ~*map_6g;
}

bool isI2Cbackplane()
{
    return true;
}

void i2c_update_enclosure_drive_presentmap(u32 drive, u32 change)
{
    drive_parms &record = drive_params[drive];
    record.box_index = NO_BOX;
    record.phys_bay_in_box = static_cast<u8>(drive + 1);
    record.drive_installed = change == ENCLOSURE_DEVICE_ADDED;
}

void display_da_backplane_info() {}

void save_vexal_carrier_tray_data(u32 drive, failure_reason reason, u32 save_reason) {}

}  // namespace tarvo
