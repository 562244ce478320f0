// The table of drive records, and the small questions that are asked of it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/events.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

// At start-up: makes the table and registers the drives' console commands.
void drive_init();

// A disk that can be used, or any other device.
inline bool device_is_present(unsigned drive)
{
    return drive_params[drive].drive_present || drive_params[drive].non_disk_device_present;
}

// The port layer has a disk at the index, though perhaps one that has failed or was refused.
bool disk_has_link(unsigned drive);

// Box and bay, as events carry them.
u32 drive_bay_word(unsigned drive);

// For the events that tell what a drive is to the volumes, and its bay. Those of a failure give a reason first.
void log_drive_event(event_id event, unsigned drive);
void log_drive_event(event_id event, unsigned drive, u32 reason);

// Takes as much of the text as there is room for.
void drive_set_serial_number(unsigned drive, const char *text, size_t length);

// Leaves a disk that can't be used in the table with its reason. The host's tools show `why` as its serial number.
void drive_refuse(unsigned drive, failure_reason reason, const char *why = nullptr);

// Drives pad their serial numbers on either side.
size_t leading_blanks(const char *text, size_t length);

bool drive_direct_attached(unsigned drive);
unsigned drive_present_count();
bool drive_is_ssd(unsigned drive);

// Nothing calls these two.
bool drive_was_hot_added();
// The connector number of the device's active path. False when it has none.
bool device_get_connector_index(unsigned drive, u8 *connector);

}  // namespace tarvo
