// Whose data backed memory holds, and whether it may still be written to the drives that are here. Any context; none of
// these gives the global lock up.
#pragma once
#include "firmware/cache/hooks.h"
#include "firmware/records/volumes/ris.h"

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

// ---- For the load.

// Volumes may have other numbers than when their lines were posted: gives the lines their present ones.
void follow_unit_numbers();

// The memory has dirty lines of the volume, and knows which drives it ran with.
bool cache_has_followed(unsigned unit);

// By what a drive's own record says of the volume, and the count of its last save: its data is what the memory's goes
// with, or the volume has been written without the memory since, or the drive had left it before the memory got its
// data.
enum class data_fit : u8 { fits, written_elsewhere, left_before };
data_fit fit_with_cache(unsigned unit, const logical_data &own, u32 save_count);

// For when the host accepts what the drives of a volume hold. By then they may have got another record.
void note_fit(unsigned unit, unsigned drive, data_fit fit);
u32 drives_with_fit(unsigned unit, data_fit fit);

// Before the first save: the units have been used without the memory, which may hold older data of them.
void discard_outdated_lines(u64 units);

}  // namespace tarvo
