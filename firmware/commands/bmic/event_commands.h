// The host waits for events, reads the kept ones, and calls its wait off.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_notify_on_event(logical_request *lreq);
handler_result bmic_async_event_notify(logical_request *lreq);

}  // namespace tarvo
