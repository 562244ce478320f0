// The HAL's copy of what the host driver has found. It is filled by HAL_API_Init.
#pragma once
#include "driver/entry_points.h"

namespace tarvo {

extern struct raid_resource_inf raid_resource_inf;

}  // namespace tarvo
