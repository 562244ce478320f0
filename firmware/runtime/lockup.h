// The fatal stop.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/protocol/lockup_codes.h"

namespace tarvo {

extern shared<u32> current_lockup_code;  // 0 while the firmware runs
extern shared<u32> current_lockup_detail;
extern shared<u32> current_lockup_time;  // on the fine timer
extern shared<u32> leds_save;            // the pattern last set from the console

// Any context. Stops the firmware for good and serves only the console from then on. `text` is the condition of a
// failed assertion, or null. It does return while another lock-up is under way: leave the routine after the call.
[[gnu::cold]] void HAL_LockUp(u32 code, u32 detail, const char *text, const char *function, const char *file, u32 line);

#define LOCKUP(code, detail, text) ::tarvo::HAL_LockUp(code, detail, text, __func__, __FILE__, __LINE__)

// The two halves of a lock-up, for the port layer, which calls them in this order.
void HAL_CO_PreLockUp_SaveInfo(u32 code, u32 detail);
void HAL_CO_LockUp();

inline bool locked_up()
{
    return current_lockup_code != 0;
}

}  // namespace tarvo
