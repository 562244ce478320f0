// The controller's parameters, as management tools read and change them.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_set_controller_parameters(logical_request *lreq);
handler_result bmic_sense_controller_parameters(logical_request *lreq);

}  // namespace tarvo
