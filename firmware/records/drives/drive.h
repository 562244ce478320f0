// The table of drive records, and the small questions that are asked of it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// At start-up: makes the table and registers the drives' console commands.
void drive_init();

// A disk that can be used, or any other device.
inline bool device_is_present(unsigned drive)
{
    return drive_params[drive].drive_present || drive_params[drive].non_disk_device_present;
}

// Box and bay, as events carry them.
u32 drive_bay_word(unsigned drive);

// Takes as much of the text as there is room for.
void drive_set_serial_number(unsigned drive, const char *text, size_t length);

// Leaves a disk that can't be used in the table with its reason. The host's tools show `why` as its serial number.
void drive_refuse(unsigned drive, u8 reason, const char *why = nullptr);

// Drives pad their serial numbers on either side.
size_t leading_blanks(const char *text, size_t length);

bool drive_direct_attached(unsigned drive);
unsigned drive_present_count();
bool drive_is_ssd(unsigned drive);
bool drive_was_hot_added();

// Whether the host sees the disk itself and not only the volumes on it.
bool drive_is_exposed_to_host(unsigned drive);

// The connector number of the device's active path. False when it has none.
bool device_get_connector_index(unsigned drive, u8 *connector);

// SAS rate codes; 0, after a message, when the rate can't be told.
u8 drive_get_phy_rate(unsigned drive);

// The slowest link between the controller and the drive's own.
u8 drive_get_intermediate_phy_rate(unsigned drive);

// Whether a link on the way holds the drive back. `rate` is what it runs at.
bool drive_is_rate_limited(unsigned drive, u8 *rate);

// The state of each LED. For a directly attached device outside RAID mode it is what the host has asked for.
bool drive_led_get_prdfail(unsigned drive);
bool drive_led_get_ok(unsigned drive);
bool drive_led_get_rebuild(unsigned drive);
bool drive_led_get_do_not_remove(unsigned drive);
bool drive_led_get_identify(unsigned drive);
bool drive_led_get_fault(unsigned drive);
void drive_led_set_overrides(unsigned drive, const drive_led_overrides *overrides);
void drive_led_initialize(unsigned drive);
void drive_led_show_overrides(unsigned drive);

// Task context, into SHRAM or XRRAM; 0 or -1. A SATA drive keeps its vendor pages as logs of the same number.
int drive_read_vpd_page(logical_request *lreq, unsigned drive, u8 page, void *buffer, u32 size);

// Reads the first sector of a log that the drive's directory lists.
int sata_read_log_page(unsigned drive, u8 page, void *buffer, u32 size);

// The same without asking the directory.
int _sata_read_log_page(unsigned drive, u8 page, void *buffer);

}  // namespace tarvo
