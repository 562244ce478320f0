// Erase and sanitize of drives and volumes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/records/requests/handler_result.h"
#include "firmware/records/volumes/erase_progress.h"

namespace tarvo {

void erase_restart();

// Background task: one step.
void erase(u32 now);

// Management commands.
handler_result bmic_erase_invoke(logical_request *lreq);
handler_result bmic_erase_sense(logical_request *lreq);

}  // namespace tarvo
