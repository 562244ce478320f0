// The door through which every request that was sent to a drive comes back.
#pragma once
#include "firmware/records/drives/pal_types.h"

namespace tarvo {

// Takes the request off the books, retries it or passes it on to its completion, and refills the drive.
// Any context, with or without the global lock, but with no other lock held.
u32 PAL_HISR(pal_root *root, pal_phy_req *request);

}  // namespace tarvo
