// The host starts, reads and stops the performance statistics.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_pms_start(logical_request *lreq);
handler_result bmic_pms_read_record(logical_request *lreq);
handler_result bmic_pms_stop(logical_request *lreq);

}  // namespace tarvo
