// New firmware for a carrier's microcontroller. Task context; it takes a few seconds, without the global lock.
#pragma once
#include <string_view>

#include "platform/types.h"

namespace tarvo {

// True when the carrier runs the image, or needs none: it can't be updated, or without `force` it runs that version or
// a later one. A failure after the first record leaves it in its boot loader, where the next update finds it.
[[nodiscard]] bool vexal_carrier_flash(u32 handle, std::string_view image, bool force);

// vexal_carrier_flash for a drive's carrier, with background work suspended. The drive's record gets the new versions.
[[nodiscard]] bool online_vexal_carrier_flash(u32 drive, std::string_view image);

}  // namespace tarvo
