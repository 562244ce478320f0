// The management commands that report on surface analysis and set its pace.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_sense_surface_status(logical_request *lreq);
handler_result bmic_set_surface_delay(logical_request *lreq);

}  // namespace tarvo
