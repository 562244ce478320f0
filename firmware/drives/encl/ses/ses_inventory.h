// What a shelf tells of its backplanes, its carriers and its firmware. For a task that may wait for drives, without the
// global lock.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct sub_component_info_message;

// After a scan. Reads the backplanes' NVRAMs through each processor that is known to offer them.
void read_backplanes_behind_expanders();

// A shelf authenticates its carriers itself, and tells the outcome as the status of their slots.
void ses_check_authentication(u32 drive);

// Adds the firmware versions of the shelf's parts to the list.
void ses_get_psoc_firmware_versions(u32 sep, sub_component_info_message **list);

}  // namespace tarvo
