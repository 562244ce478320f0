// Asks an enclosure why one of its expander's phys has been disabled.
#pragma once
#include "platform/types.h"

namespace tarvo {

// PAL_EVENT task. Logs a fault of the connector that the expander's phy belongs to.
void check_expander_phy_status(u32 expander, u8 phy);
void ses_connector_status(u32 expander, u8 phy, const u8 *status_page, unsigned element_offset);

}  // namespace tarvo
