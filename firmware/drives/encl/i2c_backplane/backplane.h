// The backplanes on the internal connectors and the drive carriers in them, managed over I2C. Task context.
#pragma once
#include "firmware/board/hw/backplane_devices.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// A drive's `i2c_device_id` when it has no carrier to talk to.
constexpr u8 NO_BACKPLANE_HANDLE = 255;

void i2c_backplane_init();

// Each map has a bit for each signal group.
void discover_sas_backplanes(u8 *no_backplane_map, u8 *map_6g, u8 *map_12g);

bool isI2Cbackplane();

// `change` is an enclosure_change.
void i2c_update_enclosure_drive_presentmap(u32 drive, u32 change);

void display_da_backplane_info();

enum tray_save_reason : u32 { TRAY_SAVE_FAILURE = 1, TRAY_SAVE_PREDICTED_FAILURE = 2, TRAY_SAVE_INSTALLED = 4 };

// Writes the drive's record into its carrier, if that is authentic.
void save_vexal_carrier_tray_data(u32 drive, failure_reason reason, u32 save_reason);

// The same for every drive, when the server's serial number has changed.
inline void save_smtd_all_drives()
{
    for (u32 drive = 0; drive < MAX_DRIVES; drive++)
        save_vexal_carrier_tray_data(drive, FAIL_NONE, TRAY_SAVE_INSTALLED);
}

}  // namespace tarvo
