// A host command's scatter-gather list: gathering it from its chains, and checking it.
//
// Each routine takes a request whose host part is set, and returns false after staging which field was at fault.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Parse task. Gives the request one flat list of host memory. Up to 64 elements stay in the command list itself.
[[nodiscard]] bool take_host_sg_list(logical_request *lreq);

// The list is no shorter than the request's blocks.
bool sg_list_holds_blocks(logical_request *lreq);

// The list is exactly what the command needs, as far as the parser can know.
[[nodiscard]] bool sanity_check_sg(logical_request *lreq);

}  // namespace tarvo
