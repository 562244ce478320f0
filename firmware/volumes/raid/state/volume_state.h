// A volume's state follows from those of its members. The level decides the core of it; here are the rules that are
// the same for every level.
#pragma once
#include "firmware/protocol/volume_codes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {

// Both take the global lock when the caller hasn't, and leave saving the record to the caller.
// Does nothing while abnormal_volume_state is set.
void update_logical_unit_state(unsigned unit);
void update_global_drive_states();

// The rest need the global lock.

// The drive is about to be MEMBER_FAILED in the unit.
void note_departure(unsigned unit, unsigned drive);

// The state of a member that is back. `as_it_left`: it is the same disk, and hasn't been used elsewhere. `holds` is
// what its own record says that it has of a failed unit. If the unit has failed without it, it holds all that it
// should, except what was only in its own cache. It is then MEMBER_OK with its bit in `replaced_marked_ok_map`, and the
// host has to accept it.
member_state_code state_on_return(unsigned unit, unsigned drive, bool as_it_left, data_age holds);

// The unit has been taken back, or is another.
void forget_returned_drives(unsigned unit);

// The host accepts what the failed unit's drives hold. Fails those that are known to be out of date, if the others are
// enough.
void keep_outdated_drives_out(unsigned unit);

// A member that is rebuilt only because it has failed a flush lacks few blocks, and may be needed if another leaves. In
// the stored record it is MEMBER_REBUILD with its bit in `replaced_marked_ok_map`.
void store_drives_behind(ris *image);

// The start has found the record. `unchanged` are the drives that are there and hold it.
void recall_drives_behind(unsigned unit, u32 unchanged);

// The start has found a failed unit. Beside members that have to be rebuilt, those that the host may accept are the
// ones that left last.
void recall_drives_that_left_last(unsigned unit);

}  // namespace tarvo
