// The backplanes on the internal connectors, which are managed over I2C. Signal group g, four phys and a bus, is box g
// and has the drive indexes from 4g on. Task context.
#pragma once
#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// A group's NVRAM as it was read at the start. It never changes afterwards.
struct backplane_data {
    u8 handle = NO_BACKPLANE_HANDLE;  // of the NVRAM that answered
    bool valid = false;               // its checksum is right
    backplane_nvram image = {};

    bool found() const { return handle != NO_BACKPLANE_HANDLE; }
    unsigned position() const { return handle % 2; }  // 0 at the primary address, 1 at the alternate one
};
extern backplane_data bp_data_cache[MAX_I2C_SIGNAL_GROUPS];
extern shared<bool> i2c_backplane_api_initialized;

// The start, in this order. Each map has a bit for each signal group.
void i2c_backplane_init();
void discover_sas_backplanes(u8 *no_backplane_map, u8 *map_6g, u8 *map_12g);

// After each scan, on box records that are empty.
void init_i2c_enclosure();

bool isI2Cbackplane();  // nothing calls it

// 0, and the buffer left alone, for a group without a valid NVRAM.
u16 get_i2c_backplane_id(u32 group);
void get_i2c_backplane_name(u32 group, char *buffer, u32 length);

// Of all groups together.
u32 get_i2c_bay_count();

// From a carrier's handle to the number on its bay, and back. The second may give NO_BACKPLANE_HANDLE.
u8 get_i2c_bay_numbering(u32 carrier_handle);
u8 i2c_box_index_bay_to_handle(u32 group, u32 bay);

// Background task. Sends the drive's LED state to its bay.
void i2c_led_set(u32 drive);

// `change` is an enclosure_change.
void i2c_update_enclosure_drive_presentmap(u32 drive, u32 change);

void display_da_backplane_info();

}  // namespace tarvo
