// The numbers and keywords that a console command can be given.
#pragma once
#include <optional>

#include "platform/types.h"

namespace tarvo {

// Decimal, hexadecimal ("0x10", "10h", "1f"), a named global or its address ("&name"), or "rand". Nothing for any other
// word. The second takes only hexadecimal.
std::optional<u64> number_in(const char *text);
std::optional<u64> hex_number_in(const char *text);

// The same, with 0 and a note for any other word. Only for commands that change nothing.
u64 aton(const char *text);
u64 atoh(const char *text);

constexpr u32 CLI_NO_KEYWORD = 255;

// "off", "on", "no", "yes" and their like, and the widths "byte", "hword" and "dword".
u32 cli_arg_to_keyword_num(const char *text);

}  // namespace tarvo
