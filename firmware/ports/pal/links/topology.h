// How devices are cabled: which phys and connectors lead to them, and who hangs behind which phy of an expander.
#pragma once
#include "firmware/records/drives/device_table.h"

namespace tarvo {

// The controller phys that a reported path uses.
u32 PAL_API_GetDevCtlrPhyMap(const pal_dev_base_info *description);
bool PAL_API_IsDeviceExternal(const pal_dev_base_info *description);

// The board's connector on a path. The count of internal connectors stands for none.
u8 PAL_API_GetDeviceConnector(u32 index, u8 path);

// The number of the onboard expander that is attached like this, else NOT_ONBOARD.
constexpr u32 NOT_ONBOARD = 1;
u32 PAL_API_CheckExpOnboard(const u32 *parent_phy_map, u16 hops);

// The phys of the onboard expander that lead to a device, and its index; else 0 and PAL_NO_DEVICE.
u32 PAL_API_GetParentOE(u32 index, u32 *onboard_index, u8 path);

// These keep the phy-to-index maps true, for one path or PAL_ALL_PATHS. The caller holds the global lock.
void PAL_API_UpdateDevPhyToIndex(PALDeviceInfo *device, u8 path);
void PAL_API_UpdateParentPhyToIndex(u32 index, u8 path);
void PAL_API_UpdateChildPhyToIndex(u32 old_index, u32 expander, u8 path);

}  // namespace tarvo
