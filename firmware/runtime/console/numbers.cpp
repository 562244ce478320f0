// The numbers and keywords that a console command can be given.
#include "firmware/runtime/console/numbers.h"

#include <cstring>

#include "firmware/commands/hooks.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

namespace {

constexpr struct {
    const char *word;
    u32 value;
} cli_keywords[] = {
    {"off", 0},     {"on", 1}, {"false", 0}, {"true", 1}, {"no", 0},    {"yes", 1},   {"disabled", 0},
    {"enabled", 1}, {"0", 0},  {"1", 1},     {"byte", 1}, {"hword", 2}, {"dword", 4},
};

bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}

bool is_hex_letter(char c)
{
    return c >= 'a' && c <= 'f';
}

// "d003" and "u07", as the console prints drives and units.
bool is_drive_or_unit(const char *text)
{
    const size_t digits = text[0] == 'd' ? 3 : text[0] == 'u' ? 2 : 0;
    return digits != 0 && strspn(text + 1, "0123456789") == digits && text[digits + 1] == '\0';
}

// A word that is no number reads as 0, and has a format that says so.
struct reading {
    u64 value;
    const char *complaint;
};

reading parse_hex(const char *text)
{
    u64 value = 0;
    const char *at = text;
    for (; is_digit(*at) || is_hex_letter(*at); at++) {
        if (__builtin_mul_overflow(value, 16, &value))
            return {0, "(hex value '%s' too large, treating as 0)\n"};
        value += is_digit(*at) ? *at - '0' : *at - 'a' + 10;
    }
    const bool ends = *at == '\0' || strcmp(at, "h") == 0;
    return ends && at != text ? reading{value} : reading{0, "(hex value '%s' treated as 0)\n"};
}

reading parse_decimal(const char *text)
{
    u64 value = 0;
    const char *at = text;
    for (; is_digit(*at); at++)
        if (__builtin_mul_overflow(value, 10, &value) || __builtin_add_overflow(value, *at - '0', &value))
            return {0, "(decimal value '%s' too large, treating as 0)\n"};
    if (is_hex_letter(*at))
        return parse_hex(text);
    return *at == '\0' && at != text ? reading{value} : reading{0, "(invalid numeric value '%s' treated as 0)\n"};
}

const char *without_0x(const char *text)
{
    return text[0] == '0' && text[1] == 'x' ? text + 2 : text;
}

reading parse(const char *text)
{
    if (text[0] == '&') {
        const u64 address = cli_address_of_global(text + 1);
        return {address, address != 0 ? nullptr : "(unrecognized global '%s', treated as 0)"};
    }
    if (is_drive_or_unit(text))
        return parse_decimal(text + 1);
    if (u64 value; cli_value_of_name(text, &value))
        return {value};

    const bool is_hex = without_0x(text) != text || (*text != '\0' && text[strlen(text) - 1] == 'h');
    return is_hex ? parse_hex(without_0x(text)) : parse_decimal(text);
}

u64 noted(reading number, const char *text)
{
    if (number.complaint)
        UART_Print(0, number.complaint, text);
    return number.value;
}

std::optional<u64> checked(reading number)
{
    return number.complaint ? std::nullopt : std::optional(number.value);
}

}  // namespace

std::optional<u64> number_in(const char *text)
{
    return checked(parse(text));
}

std::optional<u64> hex_number_in(const char *text)
{
    return checked(parse_hex(without_0x(text)));
}

u64 aton(const char *text)
{
    if (is_drive_or_unit(text))
        UART_Print(0, "(drive & unit numbers don't require leading D/U, treating as %s)", text + 1);
    return *text == '\0' ? 0 : noted(parse(text), text[0] == '&' ? text + 1 : text);
}

u64 atoh(const char *text)
{
    return noted(parse_hex(text), text);
}

u32 cli_arg_to_keyword_num(const char *text)
{
    for (const auto &keyword : cli_keywords)
        if (strcmp(keyword.word, text) == 0)
            return keyword.value;
    return CLI_NO_KEYWORD;
}

}  // namespace tarvo
