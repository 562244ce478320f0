// Typing lines into the console, and reading what it prints.
#pragma once
#include <sstream>

#include "tests/support/rig.h"

namespace tarvo::test {

inline testing::AssertionResult answers(rig &r, const std::string &line, std::string_view part)
{
    const std::string answer = r.console(line);
    if (answer.find(part) != answer.npos)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << '"' << line << "\" was answered with:\n" << answer;
}

inline std::string hex(const void *address)
{
    char text[24];
    snprintf(text, sizeof text, "%p", address);
    return text;
}

// What `format`, as sscanf has it, gets from each line that it fits. All its conversions are to 64 bits.
template <size_t Count>
std::vector<std::array<u64, Count>> rows_of(const std::string &text, const char *format)
{
    std::vector<std::array<u64, Count>> rows;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::array<u64, Count> row;
        if (std::apply([&](auto &...each) { return sscanf(line.c_str(), format, &each...); }, row) == int{Count})
            rows.push_back(row);
    }
    return rows;
}

// The value in the first line "name = 0x...".
inline std::optional<u64> field_in(const std::string &text, const std::string &name)
{
    const auto rows = rows_of<1>(text, (" " + name + " = 0x%lx").c_str());
    return rows.empty() ? std::nullopt : std::optional(rows[0][0]);
}

// The bytes of a dump with offsets.
inline bytes dumped_bytes(const std::string &text)
{
    constexpr size_t FIRST_COLUMN = 9, COLUMNS = 48;
    bytes found;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream cells(line.starts_with(" 0x") ? line.substr(FIRST_COLUMN, COLUMNS) : "");
        for (unsigned cell; cells >> std::hex >> cell;)
            found.push_back(static_cast<u8>(cell));
    }
    return found;
}

}  // namespace tarvo::test
