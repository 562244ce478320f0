// Host commands that go to a physical device. They run in the Parse task and return 1 when the request is finished, 0
// when it has been queued to the device.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// A SCSI command for a physical LUN, or an SMP or SSP command wrapped in CSMI.
handler_result bmic_CissScsiMapper(logical_request *lreq);

// A BMIC read or write of unit 0x80 + drive.
handler_result direct_scsi_access(logical_request *lreq);

// PAL_PASS_THRU: the command as it came, for the port driver's own device.
handler_result bmic_pal_pass_thru(logical_request *lreq);

handler_result bmic_reset_device(logical_request *lreq);

}  // namespace tarvo
