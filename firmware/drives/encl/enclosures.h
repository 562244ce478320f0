// Builds the box records from the devices that were found, and watches over their cabling and their drives.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// Frees what the boxes own and zeroes them, before a device scan.
void clear_sas_enclosures();

bool SAS_cabling_is_valid();

// Chores of the background task.
void update_box_cabling_status();
void check_drive_install_state();
void enclosure_drive_overheated_check(u32 box);

}  // namespace tarvo
