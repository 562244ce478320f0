// Numbers in a text.
#include "firmware/base/numbers.h"

#include <cstring>

namespace tarvo {

namespace {

constexpr unsigned NOT_A_DIGIT = 16;

unsigned digit_value(char c)
{
    if (c >= '0' && c <= '9')
        return c - '0';
    if (c >= 'a' && c <= 'f')
        return c - 'a' + 10;
    if (c >= 'A' && c <= 'F')
        return c - 'A' + 10;
    return NOT_A_DIGIT;
}

u64 digits_in_base(const char *text, unsigned base)
{
    u64 value = 0;
    for (; digit_value(*text) < base; text++)
        value = value * base + digit_value(*text);
    return value;
}

}  // namespace

u64 atol(const char *text)
{
    text += strspn(text, " \t");
    if (*text == '\0')
        return 0;
    if (*text == '+' || *text == '-')
        return digits_in_base(text + 1, 10);
    if (text[0] == '0' && (text[1] == 'x' || text[1] == 'X'))
        return digits_in_base(text + 2, 16);

    const char last = text[strlen(text) - 1];
    if (last == 'h' || last == 'H')
        return digits_in_base(text, 16);
    return digits_in_base(text, *text == '0' ? 8 : 10);
}

u32 atoi(const char *text)
{
    return static_cast<u32>(atol(text));
}

}  // namespace tarvo
