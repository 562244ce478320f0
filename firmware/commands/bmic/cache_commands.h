// SENSE_CACHE and SET_CACHE.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_sense_cache_status(logical_request *lreq);
handler_result bmic_set_cache_configuration(logical_request *lreq);

}  // namespace tarvo
