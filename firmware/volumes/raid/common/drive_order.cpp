// Orders a new volume's members by the boxes they sit in.
#include "firmware/volumes/raid/common/drive_order.h"

#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>

namespace tarvo {

namespace {

// Drives in no known box share the last one.
constexpr u32 BOX_LISTS = RIS_BOXES + 1;

struct box_order {
    u8 drives[MAX_DRIVES];
    u32 boxes;
    u32 smallest_box_drives;
};

u32 box_of(u32 drive)
{
    return std::min<u32>(drive_params[drive].box_index, BOX_LISTS - 1);
}

// False when the members cannot be sorted.
bool sort_by_box(const logical_data *ld, box_order *order)
{
    u32 drives_in_box[BOX_LISTS] = {};
    for (u32 slot = 0; slot < ld->physical_drive_count; slot++)
        drives_in_box[box_of(ld->drive_map[slot])]++;

    u32 placed = 0;
    for (u32 size = 1; size < MAX_DRIVES; size++) {
        for (u32 box = 0; box < BOX_LISTS; box++) {
            if (drives_in_box[box] != size)
                continue;
            if (order->boxes++ == 0)
                order->smallest_box_drives = size;
            for (u32 slot = 0; slot < ld->physical_drive_count; slot++)
                if (box_of(ld->drive_map[slot]) == box)
                    order->drives[placed++] = ld->drive_map[slot];
        }
    }
    return placed == ld->physical_drive_count;
}

bool worth_dealing(const logical_data *ld, const box_order &order)
{
    const u32 groups = ld->num_parity_groups;
    if (ld->data_distribution_mode != DISTRIBUTION_PARITY_GROUPS || groups < 2)
        return false;
    return ld->parity_drive_count * groups >= order.smallest_box_drives ||
           groups > ld->physical_drive_count / order.boxes / 2;
}

}  // namespace

void reorder_drive_map(logical_data *ld)
{
    if (ld->physical_drive_count == 0 || ld->physical_drive_count > MAX_DRIVES)
        return;

    box_order order = {};
    if (!sort_by_box(ld, &order)) {
        sob_error("reorder_drive_map encountered empty box.  Using default map.\n");
        return;
    }

    const u32 groups = worth_dealing(ld, order) ? ld->num_parity_groups : 1;
    for (u32 place = 0; place < ld->physical_drive_count; place++)
        ld->drive_map[place % groups * ld->drives_per_parity_group + place / groups] = order.drives[place];
}

}  // namespace tarvo
