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

u64 parse_decimal(const char *text)
{
    u64 value = 0;
    for (const char *at = text; *at != '\0'; at++) {
        if (is_hex_letter(*at))
            return atoh(text);
        if (!is_digit(*at)) {
            UART_Print(0, "(invalid numeric value '%s' treated as 0)\n", text);
            return 0;
        }
        if (__builtin_mul_overflow(value, 10, &value) || __builtin_add_overflow(value, *at - '0', &value)) {
            UART_Print(0, "(decimal value '%s' too large, treating as 0)\n", text);
            return 0;
        }
    }
    return value;
}

}  // namespace

u64 aton(const char *text)
{
    const size_t length = strlen(text);
    if (length == 0)
        return 0;
    if (text[0] == '&' && length > 1)
        return cli_address_of_global(text + 1);
    if (is_drive_or_unit(text)) {
        UART_Print(0, "(drive & unit numbers don't require leading D/U, treating as %s)", text + 1);
        return parse_decimal(text + 1);
    }
    if (u64 value; cli_value_of_name(text, &value))
        return value;

    if (text[length - 1] == 'h')
        return atoh(text);
    if (length > 2 && text[0] == '0' && text[1] == 'x')
        return atoh(text + 2);
    return parse_decimal(text);
}

u64 atoh(const char *text)
{
    u64 value = 0;
    for (const char *at = text; *at != '\0' && *at != 'h'; at++) {
        if (!is_digit(*at) && !is_hex_letter(*at)) {
            UART_Print(0, "(hex value '%s' treated as 0)\n", text);
            return 0;
        }
        if (__builtin_mul_overflow(value, 16, &value)) {
            UART_Print(0, "(hex value '%s' too large, treating as 0)\n", text);
            return 0;
        }
        value += is_digit(*at) ? *at - '0' : *at - 'a' + 10;
    }
    return value;
}

u32 cli_arg_to_keyword_num(const char *text)
{
    for (const auto &keyword : cli_keywords)
        if (strcmp(keyword.word, text) == 0)
            return keyword.value;
    return CLI_NO_KEYWORD;
}

}  // namespace tarvo
