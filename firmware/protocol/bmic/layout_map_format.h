// The reply to GET_RAID_LAYOUT_MAP, from which a host can address a volume's members itself.
#pragma once
#include "firmware/base/wire.h"

namespace tarvo {

// Entries follow the header map by map and row by row: first the data disks of a row, then its parity disks.
struct raid_layout_map {
    le32 structure_size;
    le32 volume_block_size;
    le64 volume_block_count;
    u8 physical_block_shift;
    u8 parity_rotation_shift;
    le16 strip_size;
    le64 disk_starting_block;
    le64 disk_block_count;
    le16 data_disks_per_row;
    le16 parity_disks_per_row;
    le16 row_count;
    le16 map_count;
    le16 flags;
    u8 reserved[18];
};
static_assert(sizeof(raid_layout_map) == 64);
static_assert(offsetof(raid_layout_map, disk_starting_block) == 20);
static_assert(offsetof(raid_layout_map, flags) == 44);

constexpr u16 LAYOUT_MAP_ENCRYPTED = 0x0001;

struct raid_layout_entry {
    le32 device_handle;
    u8 reserved[4];
};
static_assert(sizeof(raid_layout_entry) == 8);

}  // namespace tarvo
