// The part of the performance statistics that is sampled by the clock.
#pragma once
#include "firmware/records/performance_statistics.h"

namespace tarvo {

// Once in each pass of the heartbeat.
void pms_timer_tick();

// Global lock held. Copies the record as it stands now, and returns the number of samples in its sums. When there is
// none yet and `need_sample` is set, the copy gets one.
u32 pms_snapshot(pms_reply &copy, bool need_sample);

}  // namespace tarvo
