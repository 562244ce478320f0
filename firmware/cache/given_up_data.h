// Volumes whose posted writes the host has given up while their drives were away. Those never hear of it, so the
// controller's NVRAM remembers the volumes until they are back and can say themselves that they have lost data.
#pragma once
#include "platform/types.h"

namespace tarvo {

// For the data of others that backed memory is about to lose. Task context; false when the NVRAM doesn't take it.
[[nodiscard]] bool remember_given_up_data();

// For the load: the units that have lost data so.
u64 units_with_given_up_data();

// Their drives have heard of it.
void forget_given_up_data(u64 units);

}  // namespace tarvo
