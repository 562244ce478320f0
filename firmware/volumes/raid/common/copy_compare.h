// Copies a range of blocks from one member drive to another, or compares the two.
#pragma once
#include "firmware/records/requests/request_type.h"
#include "firmware/volumes/raid/common/background_io.h"

namespace tarvo {

// As run_background_io and start_surface_io. BKGND_MODE_GENERATE copies the range's source to its target.
background_result copy_or_compare_drives(const member_range &range, u32 mode, lreq_type request_type);
background_result copy_or_compare_non_blocking(const member_range &range, u32 mode);

// The `rebuild_iteration` of a level whose members are copied.
background_result rebuild_by_copy(const member_range &range, u32 mode);

}  // namespace tarvo
