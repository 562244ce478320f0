// What follows from the two layouts of an expansion: whether the data can be moved in place, which way, and in what
// pieces. Any context.
#pragma once
#include <optional>

#include "firmware/base/records.h"

namespace tarvo {

enum class move_direction : u8 { downward = 0, upward = 1 };

// No write of the new layout then overtakes the data that has yet to be read from the old.
bool is_safe_direction(const logical_data &from, const logical_data &to, move_direction direction);

// Upward where both are safe.
std::optional<move_direction> safe_direction(const logical_data &from, const logical_data &to);

// The blocks of a whole chunk, or NO_CHUNK_SIZE.
constexpr u32 NO_CHUNK_SIZE = ~u32{0};
u32 expand_iteration_block_count(const logical_data &from, const logical_data &to);

// False when every block already lies where the new layout wants it.
bool expand_check_restriping_required(const logical_data &from, const logical_data &to);

// For data that isn't moved: marks the new layout's zones as the old one's were.
void expand_update_nwy_zones(logical_data *to, const logical_data &from);

}  // namespace tarvo
