// Asks the drives for their temperature, wear, age and predictions of failure. Task context, on the task's own request.
// Each question is simply not asked when transfer memory is short.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

constexpr u32 DEFAULT_WEAR_CHECK_MINUTES = 30;
extern shared<u32> ssd_usage_check_time;  // the period, in ticks; the console sets it

void set_gas_gauge_timer(u32 minutes);

void check_for_drive_overheated(unsigned drive);
void check_sata_drive_power_on_hours(unsigned drive);

}  // namespace tarvo
