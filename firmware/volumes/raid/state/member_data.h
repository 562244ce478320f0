// Which drives hold a volume's data. All of it needs the global lock, unless it says otherwise.
#pragma once
#include "firmware/protocol/volume_codes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {

// The members, and the spares that stand in for them, that have everything.
u32 drives_with_data(const logical_data *volume);

// Of a failed unit: those, there or absent, that are known to have the latest of its data.
u32 drives_holding_latest(unsigned unit);

// Of a failed unit: those that have missed writes, or have none of its data, unless the host can have it back without
// them.
u32 drives_with_older_data(unsigned unit);

// ---- A drive leaves, and comes back.

// The drive is about to be MEMBER_FAILED in the unit.
void note_departure(unsigned unit, unsigned drive);

// The state of a member that is back. `holds` is what the member's own record says that it has of a failed unit. If the
// unit has taken no write without the member, that lacks at most what was only in its own cache: it becomes MEMBER_OK
// with its bit in `replaced_marked_ok_map`, and the host has to accept it.
member_state_code state_on_return(unsigned unit, unsigned drive, data_age holds);

// The unit has been taken back, or is another.
void forget_returned_drives(unsigned unit);

// ---- A failed unit takes every member that comes back for a good one.

// Whether a failed unit could be served without believing a drive that nobody knows to hold the latest of its data.
bool drives_are_known_to_suffice(unsigned unit);

// Whether the host may have the failed unit back from the drives that are there.
bool can_be_accepted(unsigned unit);

// The host takes the failed unit back. Fails the drives that are known to be out of date, if the others are enough, and
// gives up the ages that these have missed.
void keep_outdated_drives_out(unsigned unit);

// Whether the drive has come back to a failed unit with the latest of its data, and waits for the host to accept it.
bool is_on_offer(unsigned unit, unsigned drive);

// The start has found a failed unit. What its drives tell of themselves counts as when they are plugged in later. Takes
// the lock.
void offer_drives_with_latest_data(unsigned unit);

// A save also reaches drives that aren't good members, and they lose the record that told what they have. So the new
// one tells it, in `catching_up_map` and `old_image_map`. A drive that was only taken for good is MEMBER_REBUILD in it.
void store_data_ages(ris *image);

// ---- A member that is rebuilt only because it has failed a flush lacks few blocks, and may be needed if another
// leaves.

// The start has found the record. `unchanged` are the drives that are there and hold it. Takes the lock.
void recall_drives_behind(unsigned unit, u32 unchanged);

}  // namespace tarvo
