// Checked arguments of console commands.
#include "firmware/runtime/console/arguments.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

#include "firmware/base/limits.h"
#include "firmware/runtime/console/numbers.h"

namespace tarvo {

namespace {

std::optional<unsigned> index_below(unsigned count, const char *text, const char *what)
{
    const u64 index = number_in(text).value_or(count);
    if (index < count)
        return static_cast<unsigned>(index);
    sob_error("Not a valid %s number\n", what);
    return std::nullopt;
}

}  // namespace

cli_result cli_refuse(const char *format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    vUART_Print(0, format, arguments);
    va_end(arguments);
    return cli_result::refused;
}

bool cli_argument_count(int argc, int exactly, const char *usage)
{
    return cli_argument_count(argc, exactly, exactly, usage);
}

bool cli_argument_count(int argc, int least, int most, const char *usage)
{
    if (argc >= least && argc <= most)
        return true;
    UART_Print(0, "   Usage: %s\n", usage);
    return false;
}

bool cli_in_range(u64 value, u64 least, u64 most, const char *what)
{
    if (value >= least && value <= most)
        return true;
    sob_error("%s is invalid! (must be %lu-%lu)\n", what, least, most);
    return false;
}

std::optional<u64> cli_number(const char *text, u64 least, u64 most, const char *what)
{
    const std::optional<u64> value = number_in(text);
    if (!value)
        sob_error("%s is invalid! ('%s' is not a number)\n", what, text);
    return value && cli_in_range(*value, least, most, what) ? value : std::nullopt;
}

bool cli_all_numbers(int argc, char **argv)
{
    return std::all_of(argv, argv + argc,
                       [](const char *word) { return cli_value<u64>(word, "Argument").has_value(); });
}

u32 cli_u32(const char *text)
{
    return static_cast<u32>(std::min<u64>(number_in(text).value_or(UINT32_MAX), UINT32_MAX));
}

const char *cli_after(const char *word, const char *prefix)
{
    return strncmp(word, prefix, strlen(prefix)) == 0 ? word + strlen(prefix) : nullptr;
}

std::optional<unsigned> cli_drive(const char *text)
{
    return index_below(MAX_DRIVES, text, "drive");
}

std::optional<unsigned> cli_unit(const char *text)
{
    return index_below(MAX_UNITS, text, "unit");
}

std::optional<unsigned> cli_keyword(const char *text, std::initializer_list<const char *> keywords)
{
    unsigned place = 0;
    for (const char *keyword : keywords) {
        if (strcmp(text, keyword) == 0)
            return place;
        place++;
    }

    UART_Print(0, "   '%s' is not one of:", text);
    for (const char *keyword : keywords)
        UART_Print(0, " %s", keyword);
    UART_Print(0, "\n");
    return std::nullopt;
}

u64 cli_named_number(int argc, char **argv, const char *name, u64 otherwise)
{
    for (int i = 0; i < argc; i++)
        if (const char *number = cli_after(argv[i], name))
            return number_in(number).value_or(otherwise);
    return otherwise;
}

}  // namespace tarvo
