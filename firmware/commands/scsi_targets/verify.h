// VERIFY, in all four lengths: a row of the command table. It suspends its task while it reads.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result scsi_VerifyData(logical_request *lreq);

}  // namespace tarvo
