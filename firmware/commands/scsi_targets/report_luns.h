// The lists that tell the host which volumes and devices it can address.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/records/requests/handler_result.h"
#include "firmware/runtime/console/cli.h"

namespace tarvo {

// Rows of the command table.
handler_result scsi_ReportLuns(logical_request *lreq);
handler_result ciss_report_physical_luns(logical_request *lreq);

// Returns the length of the reply, or 0 for flags that name no form. What doesn't fit is left out.
u32 fillout_report_physical_luns(u8 *buffer, u32 size, u8 ext_flags);

// LUN_MODE_PERIPHERAL when the host may address the device, else LUN_MODE_MASKED.
u8 get_device_addressing_mode(u32 device);

// 0 quiet, 1 a line for each device, 2 everything.
extern shared<u8> report_physical_luns_debug_output_verbosity;
cli_result cli_show_report_physical_luns(int argc, char **argv);

}  // namespace tarvo
