// The host injects faults and marks sectors bad, for a test.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_inject_faults(logical_request *lreq);
handler_result bmic_mark_bad_sector(logical_request *lreq);

}  // namespace tarvo
