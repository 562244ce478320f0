// The rates at which the links run, as the port drivers report them.
#pragma once
#include "platform/types.h"

namespace tarvo {

struct pal_phy_status;

// A port driver's report of a controller phy's rate. Any context, also under an adapter lock.
void PAL_API_UpdateAdapterPhyStatus(u8 root_index, const pal_phy_status *status);

// Refreshes a device's recorded rates from its paths. Takes no lock.
void PAL_API_UpdateEndDevLinkRate(u32 device);

}  // namespace tarvo
