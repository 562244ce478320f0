// VERIFY, in all four lengths: a row of the command table. It suspends its task while it reads.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int scsi_VerifyData(logical_request *lreq);

}  // namespace tarvo
