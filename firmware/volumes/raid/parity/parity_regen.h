// Recovery on parity volumes. Everything here runs in the ERROR task and waits for the drives.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Slots of `raid_operations`.
void regen_request_parity(preq_struct *failed, u8 unit, logical_data *ld, bool *done_if_drive_fails);
[[nodiscard]] request_status regen_sector_parity(u32 drive, u64 block, u8 parity_group, logical_data *ld,
                                                 preq_struct *write_sequence);

// Carries out a parity write sector by sector when its buffer could not be computed, while the data writes of its
// sequence wait behind it. Leaves `driver_status` at STATUS_RECOVERED or STATUS_FAILED; a request that is no parity
// write is left alone.
void regen_parity_strip(preq_struct *parity_write);

}  // namespace tarvo
