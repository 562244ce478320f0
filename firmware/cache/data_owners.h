// Whose data backed memory holds, and whether it may still be written to the drives that are here. Any context; none of
// these gives the global lock up.
#pragma once
#include "firmware/cache/hooks.h"
#include "firmware/volumes/ris/arrivals.h"

namespace tarvo {

// By which the memory knows the volume.
u32 identity_of_volume(unsigned unit);

// The memory belongs to the present configuration, or all of its dirty lines to volumes that this still has; or there
// is no configuration.
[[nodiscard]] bool configuration_sig_match();

// Backup power goes on before a move has anything in the memory. After a cut in between, no drive may have heard of the
// signature there. False if there is data to keep.
[[nodiscard]] bool take_over_empty_memory();

// The memory, or a part of it, is for volumes that the present configuration lacks, and stays as it is.
bool holds_data_of_others();

// The units whose dirty lines belong to the volume that has the number now.
u64 units_with_own_lines();

// The memory is empty, and from now on follows the configuration and the drives that there are.
[[nodiscard]] bool enter_present_owners();

// It has been taken over from another run, whose firmware may have known less of its drives.
[[nodiscard]] bool enter_present_drives();

// ---- For the load.

// Volumes may have other numbers than when their lines were posted: gives the lines their present ones.
void follow_unit_numbers();

// The memory has dirty lines of the volume, and knows which drives it ran with.
bool cache_has_followed(unsigned unit);

// It knows the drive, and that it had left the volume before those lines were posted.
bool drive_left_before_data(const void *serial_number, const drive_saves &told, unsigned unit);

// For a hot plug too: the drive at the index is here, and its copy tells this. It comes without a serial number if it
// has no part in this. Returns all drives that have been used without the memory, and whose volumes still wait for
// others.
u32 note_drive(unsigned drive, const void *serial_number, const drive_saves &told);
u32 drives_used_without_cache();

// No volume has been written on the drive without the memory, by what a copy of the record tells of it.
bool was_last_used_here(const void *serial_number, const drive_saves &told);

// These had left the volume before its dirty lines were posted.
u32 drives_older_than_data(unsigned unit);

// The record has a drive at the index that is away.
u32 note_absent_drive(unsigned drive, const void *serial_number);

// Before the first save: the units have been used without the memory, which may hold older data of them.
void discard_outdated_lines(u64 units);

}  // namespace tarvo
