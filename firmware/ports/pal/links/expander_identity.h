// Which enclosure an expander belongs to, and which device indexes belong to its phys.
#pragma once
#include "firmware/records/drives/device_table.h"

namespace tarvo {

// The expander's SAS address without the low bits in which the addresses of one enclosure differ.
u64 PAL_API_GenerateBoxID(const u8 *wwn, u16 phy_count);

// The other expander of a redundant enclosure, or PAL_NO_DEVICE.
u32 PAL_API_GetMirrorExpIndex(u32 expander);
bool PAL_API_IsDualDomain();

// Gives each direct phy of a new expander a device index. The caller holds the global lock.
void PAL_API_AssignPhyToIndex(u32 expander);

// Global lock held. Takes the indexes back, for an expander on which no drives hang.
void PAL_API_ReleasePhyToIndex(u32 expander);

// Without `search_all` only the expanders at higher indexes are candidates for sharing a box with this one.
void PAL_API_AssignBoxIndex(u32 expander, bool search_all);

// Global lock held. An empty record for the caller to fill, if need be in place of the oldest.
pal_persistent_expander &PAL_API_NewPersistentExpInfo();

// Remembers the indexes of an expander that leaves.
void PAL_API_SavePersistentExpInfo(u32 expander);

}  // namespace tarvo
