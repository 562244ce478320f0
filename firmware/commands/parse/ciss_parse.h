// The parser: makes a logical request of a CISS command list, or refuses it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Null when the command was refused or has been answered.
logical_request *parse_ciss_request(listbuff *record);

// Of a volume. Such a command may overtake the others.
bool is_read_or_write(const CommandList_struct *list);

}  // namespace tarvo
