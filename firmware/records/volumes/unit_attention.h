// The unit attentions that wait for each unit, until the host's next command is answered with them.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum unit_attention : u32 {
    UA_INTERNAL_RESET = 0x01,
    UA_LUN_RESET = 0x02,
    UA_CONFIGURATION_CHANGED = 0x04,
    UA_STATE_CHANGED = 0x08,
    UA_INQUIRY_DATA_CHANGED = 0x10,
};

// Any context. They ignore a unit beyond MAX_UNITS.
void SetPendingUAcondition(u32 unit, u32 conditions);
void ClearPendingUAconditions(u32 unit);

// Clears the unit's conditions, and returns them.
u32 take_attentions(u32 unit);

}  // namespace tarvo
