// The host reads, sets and clears the drives' monitor-and-performance data.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_get_error_log(logical_request *lreq);
handler_result bmic_monitor_and_performance(logical_request *lreq);
handler_result bmic_mp_parameter_control(logical_request *lreq);
handler_result bmic_sense_mp_status(logical_request *lreq);
handler_result bmic_sense_threshold_status(logical_request *lreq);
handler_result bmic_set_mp_values(logical_request *lreq);
handler_result bmic_set_performance_delay(logical_request *lreq);

}  // namespace tarvo
