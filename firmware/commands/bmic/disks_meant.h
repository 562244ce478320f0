// Whom the host means by the numbers of its drives. A command that changes disks first waits for the host's others and
// for the background task, and meanwhile a disk may be exchanged for one that has data of its own.
#pragma once
#include "firmware/records/drives/drive_parms.h"

namespace tarvo {

struct disks_meant {
    char serial_number[MAX_DRIVES][sizeof drive_parms::serial_number];
};

// Any context. Before the wait.
disks_meant disks_in_their_bays();

// After it, with a message if another disk is there.
[[nodiscard]] bool is_still_there(const disks_meant &meant, unsigned drive);

}  // namespace tarvo
