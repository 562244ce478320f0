// What this controller can do with a volume.
#include "firmware/volumes/ris/abilities.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"

namespace tarvo {

bool can_expand(unsigned unit)
{
    if (!unit_in_use(unit) || !expand_pending(unit))
        return false;

    const logical_data *before = unit_old_cfg(unit);
    for (unsigned member : bits_in(member_mask(before))) {
        const bool being_replaced = before->spare_map[member] != member && before->drive_state[member] == MEMBER_OK;
        if (being_replaced || PAL_API_GetAllAccelPathIoCount(member) != 0)
            return false;
    }
    return true;
}

bool controller_supports_fault_tolerance(fault_tolerance_code fault_tolerance)
{
    if (fault_tolerance == FT_NWAY_MIRROR)
        return !(board_get_marketing_restrictions() & RESTRICT_NO_ADVANCED_LEVELS);
    return fault_tolerance == FT_RAID0 || fault_tolerance == FT_RAID1 || fault_tolerance == FT_RAID5;
}

bool controller_supports_unit_cfg(unsigned unit)
{
    const logical_data *layout = get_current_logical_data(unit);
    return layout && controller_supports_fault_tolerance(layout->fault_tolerance_mode);
}

}  // namespace tarvo
