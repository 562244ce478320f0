// Whom the host means by the numbers of its drives. A command that changes disks first waits for the host's others and
// for the background task, and meanwhile a disk may be exchanged for one that has data of its own.
#pragma once
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

struct disks_meant {
    char serial_number[MAX_DRIVES][sizeof drive_parms::serial_number];
};

// Any context. To be asked before a wait in which disks may be exchanged.
disks_meant disks_in_their_bays();

// To be asked after that wait. False, with a message, if the bay now holds another disk.
[[nodiscard]] bool is_still_there(const disks_meant &meant, unsigned drive);

}  // namespace tarvo
