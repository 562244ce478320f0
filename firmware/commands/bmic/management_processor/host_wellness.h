// WRITE_WELLNESS: the host tells the controller the time, where it is plugged in, and what its start-up screen said.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/bmic/wellness.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// The numbers under which the BIOS knows the volumes, once the host has told them. Only handlers use them.
extern bios_drive bios_drive_map[9];
extern bool bios_drive_map_valid;

handler_result bmic_write_host_wellness(logical_request *lreq);

}  // namespace tarvo
