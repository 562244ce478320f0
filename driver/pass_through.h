// The pass-through ioctls, which carry any CISS command of a management tool to the firmware.
#pragma once
#include "driver/controller.h"

namespace tarvo {

// `Request` is one of the four layouts of ciss_ioctl.h. Waits for the firmware without a time limit. 0 when the command
// has been answered, however that was; else a negative error number.
template <typename Request>
int pass_through(ctlr_info *h, user_ptr argument);

}  // namespace tarvo
