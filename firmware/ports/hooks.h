// All that the floors below may tell the ports.
#pragma once
#include "platform/types.h"

namespace tarvo {

// ---- A managed cable has proved usable, or has been pulled. Task context: both wait for the port driver.
// Nothing that runs calls them.

// `connector` counts the external ones. `rate` is the link-rate code of the best that the cable can carry.
void enable_external_SAS_phys(u32 connector, u8 rate);
void disable_external_SAS_phys(u32 connector);

}  // namespace tarvo
