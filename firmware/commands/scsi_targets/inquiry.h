// The commands by which a host identifies and sizes the volumes and the controller: rows of the command table.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int scsi_Inquiry(logical_request *lreq);
int scsi_ReadCapacity(logical_request *lreq);
int scsi_ServiceActionIn(logical_request *lreq);
int scsi_RequestSense(logical_request *lreq);
int scsi_MaintenanceIn(logical_request *lreq);
int scsi_MaintenanceOut(logical_request *lreq);

}  // namespace tarvo
