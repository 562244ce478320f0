// The numbers and keywords that a console command can be given.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Decimal, hexadecimal ("0x10", "10h", "1f"), a named global or its address ("&name"), or "rand". 0, after a note,
// for anything else.
u64 aton(const char *text);
u64 atoh(const char *text);

constexpr u32 CLI_NO_KEYWORD = 255;

// "off", "on", "no", "yes" and their like, and the widths "byte", "hword" and "dword".
u32 cli_arg_to_keyword_num(const char *text);

}  // namespace tarvo
