// How a shelf's expanders, bays, slots and drive indexes belong together. All of it needs the global lock held.
//
// A *bay* is the number that an expander gives a phy, and that is printed on the shelf. A *slot* is the place of the
// bay's element among the array device slots of the SES pages, from 1.
#pragma once
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// A bit for each drive index that the expander has given to a bay, filled or not.
u32 drives_behind_expander(u32 expander);

// Orders the expanders of each I/O module, the one nearest to the controller first.
void update_io_module_exp_info(u32 box);

// Sets first_bay_index, first_bay_phy_index, num_drive_entries and type.
void ses_update_misc_encl_params(u32 box);

// Gives box, bay and slot to every drive index behind the box's expanders, and marks the disks as installed.
void ses_update_drive_bay_info(u32 box);

// With zoning, the other slots are another controller's.
bool slot_is_ours(u32 box, u32 slot);

// The drive index of the slot, or MAX_DRIVES.
u32 drive_in_slot(u32 box, u32 slot);

// In the maps of a box record. They have no room for the slots above 64.
constexpr u64 slot_bit(u32 slot)
{
    return slot >= 1 && slot <= 64 ? u64{1} << (slot - 1) : 0;
}

}  // namespace tarvo
