// The backplanes on the internal connectors and the drive carriers in them, managed over I2C. Task context.
#pragma once
#include "firmware/board/hw/backplane_devices.h"
#include "firmware/records/drives/boxes.h"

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

// A drive's `authentic_qv_vexal_carrier`.
enum carrier_state : u8 {
    CARRIER_NONE = 0,
    CARRIER_AUTHENTIC = 1,
    CARRIER_NOT_ANSWERING = 2,
    CARRIER_NOT_AUTHENTIC = 255,
};

enum tray_save_reason : u32 { TRAY_SAVE_FAILURE = 1, TRAY_SAVE_PREDICTED_FAILURE = 2, TRAY_SAVE_INSTALLED = 4 };

// Writes the drive's record into its carrier, if that is authentic.
void save_vexal_carrier_tray_data(u32 drive, u32 failure_reason, u32 save_reason);

}  // namespace tarvo
