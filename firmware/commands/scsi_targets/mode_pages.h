// MODE SENSE for the volumes: a row of the command table. No page can be changed or saved.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result scsi_ModeSense(logical_request *lreq);

}  // namespace tarvo
