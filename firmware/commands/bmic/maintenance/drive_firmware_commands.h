// The host leaves firmware packages on the drives, moves them through their states, and asks how they fare.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_write_deferred_update(logical_request *lreq);
handler_result bmic_read_deferred_update(logical_request *lreq);
handler_result bmic_set_deferred_update_status(logical_request *lreq);
handler_result bmic_sense_deferred_update_status(logical_request *lreq);

}  // namespace tarvo
