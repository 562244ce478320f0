// What tells one volume from every other: its device identifier, and its label.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// With the global lock held. The unit holds other data than before: it gets the default label and a new identifier,
// its cache lines are dropped, and the host is told.
void give_new_identity(unsigned unit);

// With the global lock held. The NVRAM, once the next save has written it, no longer names the volume for booting.
void forget_boot_volume(const logical_data *layout);

}  // namespace tarvo
