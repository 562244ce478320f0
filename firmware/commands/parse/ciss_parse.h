// The parser: makes a logical request of a CISS command list, or refuses it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Parse task. Null when the command was refused or has been answered.
logical_request *parse_ciss_request(listbuff *record);

}  // namespace tarvo
