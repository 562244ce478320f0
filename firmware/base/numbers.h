// Numbers in a text. Nothing calls these: the console reads its numbers with runtime/console/numbers.h.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Skips leading blanks. A sign means decimal and is dropped; a last character "h" or "H" means hexadecimal; otherwise
// "0x" means hexadecimal and "0" octal. Stops at the first character that is no digit.
u64 atol(const char *text);
u32 atoi(const char *text);

}  // namespace tarvo
