// Power modes. This controller has one, and nothing to throttle.
#pragma once
#include "firmware/runtime/rtos_lin/rtos.h"
#include "platform/types.h"

namespace tarvo {

// Any of the pointers may be null.
void power_mode_get(u8 *configured, u8 *current, u8 *warning);  // nothing calls it

// Always -1.
os_status power_mode_set(u8 mode);  // nothing calls it

// Always -1: there is no other configuration to change to.
inline int power_setting_new_predetermined_config()
{
    return -1;
}

bool power_mode_update_needed();

// Whether a hot sensor may ask for less power, and how it does.
inline bool power_enable_throttling()
{
    return false;
}
inline void power_setting_thermal_event(bool on, u32 sensor, u32 reading, bool log) {}

}  // namespace tarvo
