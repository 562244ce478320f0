// What the background task looks for in the bays, once a minute.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Reports the disks that are seated but have no link. Does nothing before the host has set the clock.
void check_drive_install_state();

// Raises the box's temperature alarm while one of its drives is overheated.
void enclosure_drive_overheated_check(u32 box);

}  // namespace tarvo
