// The host asks which transformations of a volume are possible.
#pragma once
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_expand_sense_capability(logical_request *lreq);

}  // namespace tarvo
