// Makes a request of a dirty line and those that follow it. Flush task, in three steps.
#pragma once
#include "firmware/cache/flush/flush_order.h"

namespace tarvo {

// Global lock held. Works out what the flush would cover, for which valid blocks may become dirty ones. False when it
// had better wait for more.
[[nodiscard]] bool plan_flush(flush_candidate candidate);

// In the hold of the lock in which `plan_flush` has succeeded. The lines leave the queue and get F_Lock.
void start_planned_flush(logical_request *flush);

// Without the lock: gives the request its list.
void describe_flush_data(logical_request *flush);

}  // namespace tarvo
