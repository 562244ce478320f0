// The part of the performance statistics that is sampled by the clock.
#pragma once
#include "firmware/records/performance_statistics.h"

namespace tarvo {

// Once in each pass of the heartbeat.
void pms_timer_tick();

}  // namespace tarvo
