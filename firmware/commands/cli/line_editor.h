// Turns a terminal's characters into lines, with echo, backspace and a history on the arrow keys.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Global lock held. Returns the line that the character has finished, which stays valid until the history wraps round;
// else null.
const char *cli_edit_line(u8 character);

}  // namespace tarvo
