// Faults that a management tool asks for, to exercise the error paths.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/drives/injected_faults.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

extern shared<u8> fault_injection_enabled;
extern shared<u8> call_inject_fault_task;

// From the heartbeat, while injection is enabled.
void fault_injection_tick();

// From the background task, when call_inject_fault_task is set.
void inject_fault_from_bkgnd_task();

handler_result bmic_inject_faults(logical_request *lreq);
handler_result bmic_mark_bad_sector(logical_request *lreq);

}  // namespace tarvo
