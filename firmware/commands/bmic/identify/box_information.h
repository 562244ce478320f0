// Management commands that describe the boxes and the subsystem as a whole.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_sense_bus_parameters(logical_request *lreq);
handler_result bmic_get_non_expander_bp_inventory(logical_request *lreq);
handler_result bmic_sense_subsystem_info(logical_request *lreq);

}  // namespace tarvo
