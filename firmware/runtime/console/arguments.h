// Checked arguments of console commands. A check that fails has printed its line, so the handler only has to return
// cli_result::refused:
//
//     if (!cli_argument_count(argc, 1, "drive clear_errlog <drive#>"))
//         return cli_result::refused;
//     const std::optional<unsigned> drive = cli_drive(argv[0]);
//     if (!drive)
//         return cli_result::refused;
//
// A word that is no number is refused like one that is out of range.
#pragma once
#include <limits>
#include <optional>

#include "firmware/runtime/console/cli.h"
#include "firmware/runtime/console/numbers.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

// For a refusal that has words of its own.
PRINTF_LIKE(1, 2) cli_result cli_refuse(const char *format, ...);

// `usage` is the command with its arguments, without "Usage:" or a line end.
[[nodiscard]] bool cli_argument_count(int argc, int exactly, const char *usage);
[[nodiscard]] bool cli_argument_count(int argc, int least, int most, const char *usage);

// Both limits are allowed. `what` begins the line of the refusal: "Phy number".
[[nodiscard]] bool cli_in_range(u64 value, u64 least, u64 most, const char *what);
[[nodiscard]] std::optional<u64> cli_number(const char *text, u64 least, u64 most, const char *what);

// Any number that the type can hold.
template <typename Number>
[[nodiscard]] std::optional<Number> cli_value(const char *text, const char *what)
{
    const std::optional<u64> number = cli_number(text, 0, std::numeric_limits<Number>::max(), what);
    return number ? std::optional(static_cast<Number>(*number)) : std::nullopt;
}

// What follows the prefix; null when the word begins otherwise.
const char *cli_after(const char *word, const char *prefix);

// Below MAX_DRIVES and MAX_UNITS, and so safe as an index. Whether the drive or the volume exists is not asked.
[[nodiscard]] std::optional<unsigned> cli_drive(const char *text);
[[nodiscard]] std::optional<unsigned> cli_unit(const char *text);

// The value of the argument "name=value", wherever it stands. `name` ends with the sign. Refuses nothing: a value
// that is no number counts as not given.
[[nodiscard]] u64 cli_named_number(int argc, char **argv, const char *name, u64 otherwise);

// Makes a command of a display that takes no arguments.
template <void (*Display)()>
cli_result without_arguments(int, char **)
{
    Display();
    return cli_result::done;
}

}  // namespace tarvo
