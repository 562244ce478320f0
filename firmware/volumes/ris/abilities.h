// What this controller can do with a volume.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

bool can_expand(unsigned unit);

bool controller_supports_fault_tolerance(fault_tolerance_code fault_tolerance);
bool controller_supports_unit_cfg(unsigned unit);  // nothing calls it

}  // namespace tarvo
