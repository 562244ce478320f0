// Management commands that carry something else: a console line, or a request of the storage management interface.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_cli_pass_through(logical_request *lreq);
handler_result bmic_csmi_pass_thru(logical_request *lreq);

// Sense data goes back with the command that it is about, so there is never any left to ask for.
handler_result bmic_get_request_sense_data(logical_request *lreq);

}  // namespace tarvo
