// Starting and stopping the drives' motors. All of it runs in task context.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// How often a starting drive is asked whether it is ready, and for how long.
constexpr u32 SPIN_UP_POLL_TICKS = 50;
constexpr u32 SPIN_UP_LIMIT_TICKS = 4500;

// Returns the driver_status of the last command. The physical request and the buffer (three sectors) may be null.
[[nodiscard]] request_status RequestDriveSpinUpOrDown(unsigned drive, bool up, preq_struct *preq, void *buffer);

// Stops the directly attached drives. Each starts again by itself when it is next read or written.
void SpinDownInternalDrives();

// `SpinDownInternalDrives` on the host's request, with background work paused.
void spin_down_drives();

}  // namespace tarvo
