// The commands by which a host identifies and sizes the volumes and the controller: rows of the command table.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result scsi_Inquiry(logical_request *lreq);
handler_result scsi_ReadCapacity(logical_request *lreq);
handler_result scsi_ServiceActionIn(logical_request *lreq);
handler_result scsi_RequestSense(logical_request *lreq);
handler_result scsi_MaintenanceIn(logical_request *lreq);
handler_result scsi_MaintenanceOut(logical_request *lreq);

}  // namespace tarvo
