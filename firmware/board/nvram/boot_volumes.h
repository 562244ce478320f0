// The volumes that the local NVRAM names for booting.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u16 NO_BOOT_VOLUME = 0xFFFF;

bool valid_primary_boot_vol();
bool valid_secondary_boot_vol();

// The units of the primary and the secondary boot volume, or NO_BOOT_VOLUME.
void find_internal_boot_vols(u16 *primary, u16 *secondary);

}  // namespace tarvo
