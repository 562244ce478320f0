// Volumes that are FAILED only because the start didn't find enough of their drives, or the cache module through which
// they are being moved.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// For the load, before it changes the volume for the drives that are not there. `away` has the indexes at which the
// drive that the record speaks of is absent, or another one stands.
void make_dormant(unsigned unit, u32 away);

// The rest need the global lock, except during the load.

bool is_dormant(unsigned unit);

// The host has taken the volume back, changed it or deleted it.
void end_dormancy(unsigned unit);

// Whatever drive has this index from now on is not the one that the dormant volumes know.
void dormant_drive_left(unsigned drive);

// Turns a copy of the live record into the one to be stored. Returns the drives that must not get it.
[[nodiscard]] u32 restore_dormant_volumes(ris *image);

}  // namespace tarvo
