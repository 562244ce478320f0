// The diagnostics' own commands to a device.
#pragma once
#include "firmware/drives/drive/internal_op.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Task context. Waits for one command, which is not repeated. Short data counts as good. The buffer is SHRAM.
[[nodiscard]] request_status internal_command2(internal_op what, u32 device, u64 block, void *buffer, u32 bytes);

}  // namespace tarvo
