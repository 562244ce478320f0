// A volume block lies `block / data drives` into each member's area. With more data drives and no higher offset, every
// block therefore moves towards the start of the drives, and a move from the first block upward only overwrites what it
// has read already. With fewer drives and no lower offset the same holds from the last block downward. A chunk ends on
// a row of the new layout, so that it also holds for the rows' parity.
#include "firmware/bkgnd/expand/layout_change.h"

#include <algorithm>
#include <numeric>

#include "firmware/base/arithmetic.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/common/nwy_zones.h"

namespace tarvo {
namespace {

constexpr u32 SHORTEST_USUAL_CHUNK = 2048;

u64 row_blocks(const logical_data &layout)
{
    return u64{layout.num_parity_groups} * layout.blocks_per_row;
}

bool same_drives(const logical_data &a, const logical_data &b)
{
    for (unsigned slot = 0; slot < a.physical_drive_count; slot++) {
        const unsigned member = a.drive_map[slot];
        if (member != b.drive_map[slot] || a.occupant(slot) != member || b.occupant(slot) != member ||
            a.drive_state[member].get() != b.drive_state[member])
            return false;
    }
    return true;
}

}  // namespace

bool is_safe_direction(const logical_data &from, const logical_data &to, move_direction direction)
{
    if (direction == move_direction::upward)
        return to.primary_drive_count >= from.primary_drive_count && to.offset_to_data <= from.offset_to_data;
    return to.primary_drive_count <= from.primary_drive_count && to.offset_to_data >= from.offset_to_data;
}

std::optional<move_direction> safe_direction(const logical_data &from, const logical_data &to)
{
    for (const move_direction direction : {move_direction::upward, move_direction::downward})
        if (is_safe_direction(from, to, direction))
            return direction;
    return {};
}

u32 expand_iteration_block_count(const logical_data &from, const logical_data &to)
{
    const u64 row = row_blocks(to);
    if (row == 0 || row_blocks(from) == 0 || row >= NO_CHUNK_SIZE || row_blocks(from) >= NO_CHUNK_SIZE)
        return NO_CHUNK_SIZE;

    const u64 blocks = from.distribution_factor == to.distribution_factor
                           ? div_round_up(u64{SHORTEST_USUAL_CHUNK}, row) * row
                           : std::lcm(row, row_blocks(from));
    return static_cast<u32>(std::min<u64>(blocks, NO_CHUNK_SIZE));
}

bool expand_check_restriping_required(const logical_data &from, const logical_data &to)
{
    if (from.fault_tolerance_mode != to.fault_tolerance_mode || from.offset_to_data != to.offset_to_data ||
        from.physical_drive_count != to.physical_drive_count || from.primary_drive_count != to.primary_drive_count ||
        from.data_distribution_mode != to.data_distribution_mode || !same_drives(from, to))
        return true;

    const bool same_strip = from.distribution_factor == to.distribution_factor;
    if (to.fault_tolerance_mode != FT_RAID5)
        return !same_strip && to.primary_drive_count != 1;
    return !same_strip || from.parity_distribution_mode != to.parity_distribution_mode ||
           from.parity_shift_factor != to.parity_shift_factor;
}

void expand_update_nwy_zones(logical_data *to, const logical_data &from)
{
    init_nwy_zone(to);
    const u64 blocks = std::min(from.blocks_on_volume, to->blocks_on_volume);
    const u64 step = std::min(map_nwy_zone_to_starting_lba(&from, 1), map_nwy_zone_to_starting_lba(to, 1));
    for (u64 block = 0; block < blocks; block += step) {
        const u32 old_zone = map_lba_range_to_nwy_zones(&from, block, 1);
        const u32 new_zone = map_lba_range_to_nwy_zones(to, block, 1);
        if (!(from.no_write_yet_zones & old_zone))
            to->no_write_yet_zones &= ~new_zone;
        if (!(from.no_write_yet_zones & from.no_access_yet_zones & old_zone))
            to->no_access_yet_zones &= ~new_zone;
    }
}

}  // namespace tarvo
