// What the drive request path shares: its start-up, the CDB of a transfer, and emptying a drive that has failed.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

// The very first step of start-up: nothing can be printed before it.
void initialize_core_spinlocks();

// The elevators, the stripe locks and the reset recovery. Needs the request pools.
void init_core();

// Writes the READ or WRITE CDB, of 10 bytes where they suffice, and sets the transfer's flags to `flags` and the
// direction. `command` is a logical request's read or write code, or the SCSI opcode of READ(10) or WRITE(10).
void build_cdb(u8 command, preq_struct *preq, u64 block, u32 block_count, xfer_flags flags);

// Completes with an error what waits for the drive, and has the port driver hand back what is at the drive.
// A caller that holds the global lock loses it meanwhile.
void fail_outstanding_drive_requests(u32 drive);

}  // namespace tarvo
