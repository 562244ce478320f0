// Volumes whose posted writes the host has given up while their drives were away. Those never hear of it, so the
// controller's NVRAM remembers the volumes until they are back and can say themselves that they have lost data.
#pragma once
#include "platform/types.h"

namespace tarvo {

// For the data of others that backed memory is about to lose. Task context; false when the NVRAM doesn't take it.
[[nodiscard]] bool remember_given_up_data();

// For a volume that the host deletes or replaces, but that may come back with drives which are away. Task context.
void remember_lines_given_up_with(unsigned unit);

// Before the volumes are served: those that have lost data so fail now. One that is still incomplete waits for the rest
// of its drives. Returns those that are back, which the record has to tell before they are forgotten.
[[nodiscard]] u64 admit_given_up_data();
void forget_given_up_data(u64 units);

}  // namespace tarvo
