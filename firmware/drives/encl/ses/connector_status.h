// Asks an enclosure why one of its expander's phys has been disabled.
#pragma once
#include "firmware/drives/hooks.h"
#include "firmware/protocol/devices/ses.h"

namespace tarvo {

// Logs a fault of the phy's connector, if its status element shows one.
void ses_connector_status(u32 expander, u8 phy, ses_element element);

}  // namespace tarvo
