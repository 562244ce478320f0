// Writing the configuration record to the drives.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/volumes/ris.h"

namespace tarvo {

extern shared<bool> save_ris_busy;  // save_ris_and_wait and the Error task poll it without the global lock

// A pass of a save takes this turn, and a scan that forgets drives: a volume's record names its past by the serial
// numbers of its drives.
extern shared<bool> drive_identities_in_use;

// Drives that hold a copy of this configuration, or did until they left it.
extern drive_bitmap drive_was_configured;

// SATA drives that were plugged in while running, and may carry an older record in the older place.
extern drive_bitmap possibly_kc_drive;

// Drives whose copy was found in the older place. It would hide every later save, so the next one clears it.
extern drive_bitmap drives_with_old_copy;

// Drives whose last save was cut between its two copies. The first is all that they have.
extern drive_bitmap drives_with_one_copy;

// Drives that were plugged in while running. What they have of the two copies is looked up when the next save needs it.
extern drive_bitmap drives_with_unread_copies;

// Once at start-up, before discovery: allocates what saving and loading need.
void ris_restart();

// Writes the live record to every member and spare, and fails those that can't take it. Any context, with or without
// the global lock, which is given up meanwhile. A context that may not wait only sets `save_ris_needed`,
// and one that finds another task saving only has that task go round again.
void save_ris();

// For what must not be answered or begun before the drives have the record: waits for that in either case. Not for
// the Error task, which the other task's save may need.
void save_ris_and_wait();

// save_ris() for a change in `ris_disk::erase`. While abnormal_volume_state keeps the record from the drives, the erase
// words alone go into the copies that they have, or an erase that was stopped would go on at the next start.
void save_erase_words();

// For the load: gives a drive that missed the last save the copy which the others got then, under the index that the
// copy knows it by. A drive that doesn't take it is failed.
void repeat_save_for_drive(const ris *copy, unsigned drive, unsigned drive_id);

}  // namespace tarvo
