// What an expander reports about itself: links that change, and the mode in which it reconfigures itself (RF mode).
// Every routine takes the global lock when the caller hasn't.
#pragma once
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// Freezes or releases everything behind an expander that enters or leaves RF mode.
void PAL_API_BroadcastExpander(const pal_evt *event, u32 expander);

// Nothing calls it.
void PAL_API_UpdateExpanderPhyStatus(u8 root_index, pal_handle handle, const pal_phy_status *status);

// Posts a PAL_EVT_PHY event with a PHY_EVENT_* code.
void PAL_API_ForwardPhyEvent(u32 index, u8 phy, u16 code);  // nothing that runs calls it

}  // namespace tarvo
