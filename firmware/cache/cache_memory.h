// The memory that the cache lives in, and the configuration area that ties preserved data to its volumes.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/cache/hooks.h"
#include "firmware/records/cache_state.h"

namespace tarvo {

// ---- The layout, fixed from `Cache_PreInit` on.

extern u32 cache_size_MiB;  // backed and plain memory together
extern u32 non_backed_cache_size;
extern u64 config_area_address;

// The end of backed memory, which an expansion may borrow. The size is 0 when the memory is too small for that.
extern u32 cache_offset_to_data;
extern u32 cache_data_only_size;
extern shared<bool> cache_ram_allocated_for_expand;

void lay_out_cache_memory();

inline bool cache_board_present()
{
    return wcxc_ram_size != 0;
}

inline bool cache_memory_failed()
{
    return (wcxc_cache_error_status & CACHE_ERROR_FATAL) != 0;
}

// ---- The configuration area. Any context; none of these gives the global lock up. They are false without backed
// memory and after an error in it. Those that write are also false, and write nothing, while the memory holds data that
// was not taken over.

// Copies 32-bit words between an area of backed memory and a buffer. Of the rule for writers it knows nothing.
[[nodiscard]] bool local_cache_move(u64 area, u32 byte_offset, void *buffer, u32 word_count, bool to_buffer);

// Makes the area that of the present configuration.
[[nodiscard]] bool initialize_cache_signatures();

// The identity text is whole exactly while backup power is on.
[[nodiscard]] bool arm_cache_signature();
[[nodiscard]] bool destroy_cache_signature();

// The area belongs to the present configuration, or all of its dirty lines to volumes that this still has; or there is
// no configuration.
[[nodiscard]] bool configuration_sig_match();

// The memory, or a part of it, is for volumes that the present configuration lacks, and stays as it is.
bool holds_data_of_others();

// The units whose dirty lines belong to the volume that has the number now.
u64 units_with_own_lines();

// The drive has been used without the memory: its own copy of the record has this count, 0 for a drive that is away,
// and the memory has seen no such save. For a drive that the area doesn't know the live record's count decides.
bool drive_was_saved_elsewhere(const void *serial_number, u32 save_count);

// For the load: if the memory holds dirty lines of the volume, the last save with which it ran here. A drive with an
// older copy of the record had left the volume before. 0 when there is none.
u32 last_save_of_dirty_volume(unsigned unit);

// Returns all drives that have come back from such use, and whose volumes still wait for others.
u32 note_stray(unsigned drive, bool has_strayed);

// For the load, before its first save: the units have been used without the memory, which may hold older data of them.
void discard_outdated_lines(u64 units);

// The memory's data has been taken over: from now on it follows the drives that are there.
[[nodiscard]] bool write_present_drives();

// The last run had backup power on, as far as the area can tell.
bool area_was_armed();

}  // namespace tarvo
