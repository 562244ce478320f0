// What the board draws, in milliwatts, by its power sensors. Each returns 0, or -1 when it isn't known.
#pragma once
#include "platform/types.h"

namespace tarvo {

int board_total_power(u32 *total);
int board_total_power_maximum(u32 *total);
int board_total_power_threshold(s32 *threshold);

}  // namespace tarvo
