// Finds the volume, and the block of it, that a drive block belongs to.
#include "firmware/volumes/raid/common/reverse_lookup.h"

#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/common/raid_api.h"

#include <algorithm>

namespace tarvo {

namespace {

enum class side { outside, below, moving, above };

// Where a drive block lies in one of the two layouts, seen from the rows that the expansion is moving.
side side_of_expansion(const logical_data *ld, u32 drive, u64 block)
{
    if (!drive_in_layout(ld, drive) || !overlapping_sectors(ld, block, 1))
        return side::outside;
    if (block < map_stripe_logical_block_to_physical_block(std::min(xp.current, xp.end), ld))
        return side::below;
    if (block < map_stripe_logical_block_to_physical_block(std::max(xp.current, xp.end) + 1, ld))
        return side::moving;
    return side::above;
}

}  // namespace

logical_data *map_physical_block_to_logical_unit_during_expand(u32 drive, u64 block, u8 unit)
{
    logical_data *old_layout = unit_old_cfg(unit);
    if (!IoPathVars.expand_running || xp.unit != unit)
        return drive_in_layout(old_layout, drive) && overlapping_sectors(old_layout, block, 1) ? old_layout : nullptr;

    const side in_old = side_of_expansion(old_layout, drive, block);
    if (in_old == side::moving)
        return layout_being_moved();
    if (in_old == (xp.upward ? side::above : side::below))
        return old_layout;

    const side in_new = side_of_expansion(unit_cfg(unit), drive, block);
    if (in_new == side::moving)
        return layout_being_moved();
    return in_new == (xp.upward ? side::below : side::above) ? unit_cfg(unit) : nullptr;
}

logical_data *map_physical_block_to_logical_unit(u32 drive, u64 block, u8 *unit)
{
    for (u8 candidate = 0; candidate < MAX_UNITS; candidate++) {
        if (!drive_in_unit(drive, candidate) && !drive_in_old_unit(drive, candidate))
            continue;

        logical_data *found = nullptr;
        if (expand_pending(candidate))
            found = map_physical_block_to_logical_unit_during_expand(drive, block, candidate);
        else if (overlapping_sectors(unit_cfg(candidate), block, 1))
            found = unit_cfg(candidate);

        if (found) {
            *unit = candidate;
            return found;
        }
    }
    return nullptr;
}

void print_pba_to_lba(u32 drive, u64 block)
{
    UART_Print(0, "\tD%03u LBA 0x%lX ", drive, block);

    const unsigned unit = ris_get_volume_id(drive, block);
    if (unit == MAX_UNITS) {
        UART_Print(0, "not mapped to any volume\n");
        return;
    }

    const logical_data *ld = unit_cfg(unit);
    const int index = drive_from_physical_drive(drive, ld);
    const auto pba_to_lba =
        ld->fault_tolerance_mode < RAID_API_LEVELS ? raid_api[ld->fault_tolerance_mode].pba_to_lba : nullptr;
    u64 volume_block;

    if (index < 0)
        UART_Print(0, "invalid physical drive\n");
    else if (!pba_to_lba)
        UART_Print(0, "reverse lookup is not supported in RAID-%s\n",
                   raid_level_ascii(ld->fault_tolerance_mode, ld->data_distribution_mode));
    else if (!pba_to_lba(ld, static_cast<u32>(index), block, &volume_block))
        UART_Print(0, "not mapped to any logical drive LBAs\n");
    else
        UART_Print(0, "= U%02u LBA 0x%lX\n", unit, volume_block);
}

}  // namespace tarvo
