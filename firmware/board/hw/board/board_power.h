// What the board draws, in milliwatts, by its power sensors. HAL_UNAVAILABLE when it isn't known.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

hal_status board_total_power(u32 *total);
hal_status board_total_power_maximum(u32 *total);        // nothing calls it
hal_status board_total_power_threshold(s32 *threshold);  // nothing calls it

}  // namespace tarvo
