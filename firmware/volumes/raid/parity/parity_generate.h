// Computes one member's blocks from the rest of its parity group, to write them or to check them: the step that
// rebuild and surface analysis repeat.
#pragma once
#include "firmware/records/requests/request_type.h"
#include "firmware/volumes/raid/common/background_io.h"

namespace tarvo {

// BKGND task: waits for the drives. `mode` is a `background_mode`.
background_result generate_or_check_parity(const member_range &range, u32 mode, lreq_type request_type);

// Starts the same as surface I/O. Its end is reported to the surface analysis, also when it could not be started and
// the result is BKGND_IO_IMPOSSIBLE.
background_result generate_or_check_parity_non_blocking(const member_range &range, u32 mode);

// Slots of `raid_operations`.
void rebuild_init_parity(logical_data *ld);
background_result rebuild_iteration_parity(const member_range &range, u32 mode);

}  // namespace tarvo
