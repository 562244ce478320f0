// Checking the configuration that the host asks for against the drives that are there.
#pragma once
#include "firmware/protocol/bmic/config_buffer.h"

namespace tarvo {

// What a valid buffer comes to. The maps have a bit for each drive.
struct volume_geometry {
    u32 drive_map;
    u32 spare_map;
    u8 physical_drive_count;
    u8 primary_drive_count;
    u16 distribution_factor;
    u32 blocks_per_row;
    u64 drive_offset;
    u64 blocks_per_drive;
    u64 blocks_on_volume;
};

// Prints a line for every rule that is broken. A buffer without drives asks for a deletion: it is valid, and gives no
// geometry. The drive type rule and the cylinders are filled in where the host has left them to the controller.
[[nodiscard]] bool configuration_buffer_valid(config_buffer *buffer, volume_geometry *geometry);

// False, after a message, when the unit would share space with another, or one's spare would be the other's member.
[[nodiscard]] bool check_overlapping_volumes(unsigned unit, const volume_geometry &geometry);

// The order that the buffer gives the members. False when it has no list, or one that doesn't name them all.
[[nodiscard]] bool requested_drive_order(const config_buffer &buffer, const volume_geometry &geometry, u8 *order);

}  // namespace tarvo
