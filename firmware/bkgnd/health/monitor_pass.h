// The monitor pass: the background task asks each drive in turn how it is, and then saves the drives' histories.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// The host's commands and the console read these without a lock.
extern shared<u8> mon_perf_needed;
extern shared<u8> mon_perf_running;
extern shared<u8> mon_perf_after_hotplug;
extern shared<u32> last_mp_time;
extern shared<u32> bmp_physical_drive;  // where the running pass goes on

// Background task: one drive of the pass, or its end.
void mon_perf();

}  // namespace tarvo
