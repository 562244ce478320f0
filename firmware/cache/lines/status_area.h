// The dirty maps in backed memory, from which the next start learns what the cache held. Global lock held.
//
// The power may go between any two stores, so a map never names a block whose data isn't in the line, and never stands
// beside another line's key.
#pragma once
#include <span>

#include "firmware/protocol/cache_areas.h"

namespace tarvo {

// Stores the key of a line that has no dirty blocks yet.
void store_line_key(u32 line);

// Stores the line's `D_bits`. While the host's data is on its way into the line, the stored map only loses bits.
void store_dirty_map(u32 line);

// For blocks that go over others which a map names. They are gathered in the buffer, and `overwrite` copies them from
// there to their place. If the power goes meanwhile, the next start finishes that. Only the Parse task does it, and
// needs no lock. The buffer is empty if the entries fill their last line, as in a module of 40 MiB.
std::span<u8> overwriting_buffer();
void overwrite(u8 *memory, u32 bytes);
void finish_overwriting();

void clear_status_entry(u32 line);
status_entry read_status_entry(u32 line);

// These do without the line tables, and without backed memory. An entry that names no unit counts for none.
bool status_area_names_dirty_lines();
u64 units_with_stored_lines();
void clear_status_of_units(u64 units);
void renumber_status_of_unit(unsigned from, unsigned to);
void clear_status_area();

}  // namespace tarvo
