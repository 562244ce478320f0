// Questions to the configuration record: which drives serve a volume, where its data lies, what state it is in.
// Any context may ask, without the lock. Without a record, or for a unit out of range, the answer is no or none.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

bool unit_in_use(unsigned unit);
logical_data *get_current_logical_data(unsigned unit);

// The layout that the data lies in: `old_cfg` while the unit waits for its expansion or undergoes it.
logical_data *get_logical_data(unsigned unit);

u64 ris_blocks_on_volume(unsigned unit);
volume_state_code get_logical_volume_state(unsigned unit);

// The drive is a member, or a spare that stands in for one. The three that take a unit also take ANY_UNIT.
bool drive_in_layout(const logical_data *layout, unsigned drive);
bool drive_in_unit(unsigned drive, unsigned unit);
bool drive_in_old_unit(unsigned drive, unsigned unit);

// The drive is assigned as a spare, whether it stands in for a member or not.
bool spare_for_unit(unsigned drive, unsigned unit);

inline bool spared(unsigned drive)
{
    return spare_for_unit(drive, ANY_UNIT);
}

// Member or spare of any volume, before or after its expansion.
bool configured(unsigned drive);

// The members of a layout, a bit a drive, without the spares that stand in for them.
u32 member_mask(const logical_data *layout);

// Whether these drives are enough to serve the layout, if they hold its data.
bool can_be_served_from(const logical_data &layout, u32 drives);

// Which part of the data the drive has as member or as the spare that stands in for one. Copies have the same number.
// NO_DRIVE when it is neither.
unsigned part_of_data(const logical_data &layout, unsigned drive);

// The members, the spares that stand in for them and the idle spares of all volumes of an image.
u32 configured_drives(const ris *image);

// Those of them that a save of the image was to go to.
u32 indexes_in_service(const ris *image);

// The drive has a member slot of its own in some volume.
bool data_drive_in_any_unit(unsigned drive);

// The drive stands in for a member of some volume.
bool spare_in_use(unsigned drive);

// The two units have the same members, in whatever order.
bool matching_drive_map(unsigned unit_a, unsigned unit_b);

// False when a member or spare has an index that this controller hasn't.
bool valid_drive_index_for_configured_drives(const logical_data *layout);

// Whether drive blocks [first, first + count) touch the volume's data; the second also asks for a common drive.
bool overlapping_sectors(const logical_data *layout, u64 first, u64 count);
bool overlapping_volumes(unsigned unit, u32 drives, u64 first, u64 count);

// The unit's space is still taken by another unit that has yet to be moved out of it. The unit itself may be one that
// is only being created.
bool overlaps_expanding_volumes(unsigned unit);

// The unit that owns a block of a drive, or MAX_UNITS.
unsigned ris_get_volume_id(unsigned drive, u64 block);

bool is_unit_ssd_only(unsigned unit);
unit_encryption_bits report_unit_encryption_flags(unsigned unit);  // nothing calls it

// The state as encryption makes it appear.
volume_state_code encryption_pseudo_unit_state(const logical_data *layout);

bool valid_unit_state_for_io(const logical_data *layout);

// The state that the host is told, and optionally the state beneath it and a word that is always 0.
// Returns 0, or 255 when there is no such unit.
u8 get_unit_status(unsigned unit, volume_state_code *state, volume_state_code *raw_state, u32 *state_bits,
                   const logical_data *layout);

// Member slots by state. A failed member counts with the state of the spare that serves it, and a slot counts as
// MEMBER_REBUILD when either of the two is.
unsigned count_drives_in_state(const logical_data *layout, member_state_code state);
unsigned count_drives_in_group_in_state(const logical_data *layout, unsigned group, member_state_code state);

// Slots with a spare: one being rebuilt for a failed member, one being rebuilt for a member that still works, and a
// good one whose member is being rebuilt.
unsigned count_spare_replacement_drives_in_group(const logical_data *layout, unsigned group);
unsigned count_predictive_spare_replacement_drives_in_group(const logical_data *layout, unsigned group);
unsigned count_spare_ok_drives_in_group(const logical_data *layout, unsigned group);

}  // namespace tarvo
