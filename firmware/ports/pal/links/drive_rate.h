// The rate of a drive's link, and of the links on the way to it.
#pragma once
#include "platform/types.h"

namespace tarvo {

// SAS rate codes; 0, after a message, when the rate can't be told.
u8 drive_get_phy_rate(unsigned drive);

// The slowest link between the controller and the drive's own.
u8 drive_get_intermediate_phy_rate(unsigned drive);

// Whether a link on the way holds the drive back. `rate` is what it runs at.
bool drive_is_rate_limited(unsigned drive, u8 *rate);

}  // namespace tarvo
