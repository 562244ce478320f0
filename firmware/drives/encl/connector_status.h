// Asks an enclosure why one of its expander's phys has been disabled.
#pragma once
#include "firmware/drives/hooks.h"
#include "platform/types.h"

namespace tarvo {

// Logs a fault of the phy's connector, if the enclosure's status page shows one.
void ses_connector_status(u32 expander, u8 phy, const u8 *status_page, unsigned element_offset);

}  // namespace tarvo
