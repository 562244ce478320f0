// Faults that a management tool asks for, to exercise the error paths.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/drives/injected_faults.h"

namespace tarvo {

extern shared<u8> fault_injection_enabled;
extern shared<u8> call_inject_fault_task;

// From the heartbeat, while injection is enabled.
void fault_injection_tick();

// From the background task, when call_inject_fault_task is set.
void inject_fault_from_bkgnd_task();

}  // namespace tarvo
