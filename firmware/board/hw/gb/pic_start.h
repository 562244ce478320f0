// The backend's start: what became of the memory while the firmware was away.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "platform/types.h"

namespace tarvo {

// The backend's `gb_init`. `*left_on` is set when the memory may be believed, and otherwise left alone.
hal_status HAL_API_Batt_Init(u32 *type, bool *left_on, u8 *minimum_good);

}  // namespace tarvo
