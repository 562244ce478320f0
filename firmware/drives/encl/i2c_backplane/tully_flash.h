// New firmware for a backplane's microcontroller.
#pragma once
#include <string_view>

#include "platform/types.h"

namespace tarvo {

// Task context, with background work suspended; takes about five seconds, without the global lock. True when the
// microcontroller runs the image, and its box has the new version; without `force` also when it runs that version or a
// later one already. A failure after the first record leaves it in its boot loader, where the next update finds it.
[[nodiscard]] bool tully_backplane_pic_flash(u32 handle, std::string_view image, bool force);

}  // namespace tarvo
