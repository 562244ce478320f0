// Management commands that carry something else: a console line, a CSMI request, a request for the port layer.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_cli_pass_through(logical_request *lreq);
handler_result bmic_csmi_pass_thru(logical_request *lreq);
handler_result bmic_pal_pass_thru(logical_request *lreq);
handler_result bmic_get_request_sense_data(logical_request *lreq);

}  // namespace tarvo
