// Enclosure processors and disks that come, go or fail in a shelf.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// `change` is an enclosure_change. A failure may be told in any context, the others in the PAL_EVENT task.
void ses_handle_sep_enclosure_hotplug(u32 device, u32 change);

// PAL_EVENT task. The expander is no longer among the box's.
void ses_forget_expander(u32 box, u32 expander);

// No shelf that this firmware knows takes the time of day.
// clang-format off
inline void Send_Timestamp_to_Enclosure(u32 box) {}
inline void Send_Timestamp_to_All_Enclosures() {}
inline void send_timestamp_to_all_enclosures_every_24hr(u32 now_ticks) {}
// clang-format on

}  // namespace tarvo
