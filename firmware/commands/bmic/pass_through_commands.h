// Management commands that carry something else: a console line, a CSMI request, a request for the port layer.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int bmic_cli_pass_through(logical_request *lreq);
int bmic_csmi_pass_thru(logical_request *lreq);
int bmic_pal_pass_thru(logical_request *lreq);
int bmic_get_request_sense_data(logical_request *lreq);

}  // namespace tarvo
