// The numbered messages that the server shows when it is switched on.
#pragma once
#include "platform/types.h"

namespace tarvo {

bool post_message_is_critical(u16 code);  // nothing calls it

// Leaves out carriage returns, and stops after 2,048 characters.
void post_message_print(const char *text);

}  // namespace tarvo
