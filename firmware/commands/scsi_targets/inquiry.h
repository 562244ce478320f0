// The commands by which a host identifies and sizes the volumes and the controller: rows of the command table.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

int scsi_Inquiry(logical_request *request);
int scsi_ReadCapacity(logical_request *request);
int scsi_ServiceActionIn(logical_request *request);
int scsi_RequestSense(logical_request *request);
int scsi_MaintenanceIn(logical_request *request);
int scsi_MaintenanceOut(logical_request *request);

}  // namespace tarvo
