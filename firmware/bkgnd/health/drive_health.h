// Watches the drives' temperature, wear and failure predictions, and saves their monitor data.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"

namespace tarvo {

extern shared<u8> mon_perf_needed;
extern shared<u8> mon_perf_running;
extern shared<u8> mon_perf_after_hotplug;
extern shared<u32> last_mp_time;
extern shared<u32> ssd_usage_check_time;  // the period, in ticks

// Background task: one drive of the monitor pass, or its end.
void mon_perf();

void check_for_drive_overheated(unsigned drive);
void check_sata_drive_power_on_hours(unsigned drive);

}  // namespace tarvo
