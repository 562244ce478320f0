// Power modes. This controller has one, and nothing to throttle.
#include "firmware/runtime/resource/power.h"

namespace tarvo {

void power_mode_get(u8 *configured, u8 *current, u8 *warning)
{
    constexpr u8 ONLY_MODE = 6;
    if (configured)
        *configured = ONLY_MODE;
    if (current)
        *current = ONLY_MODE;
    if (warning)
        *warning = 0;
}

os_status power_mode_set(u8)
{
    return OS_ERROR;
}

bool power_mode_update_needed()
{
    return false;
}

}  // namespace tarvo
