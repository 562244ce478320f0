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

u64 cli_named_number(int argc, char **argv, const char *name, u64 otherwise)
{
    for (int i = 0; i < argc; i++)
        if (const char *number = cli_after(argv[i], name))
            return number_in(number).value_or(otherwise);
    return otherwise;
}

}  // namespace tarvo
