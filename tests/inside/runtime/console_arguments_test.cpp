// The console's line editor, and the checks of a command's arguments.
#include <cstring>

#include "firmware/base/limits.h"
#include "firmware/commands/cli/line_editor.h"
#include "firmware/entry_points.h"
#include "firmware/runtime/console/arguments.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/inside/started_board.h"
#include "tests/support/spoiler.h"

namespace tarvo::test {
namespace {

TEST(ConsoleArguments, PassUpToTheirLimitAndAreRefusedWithALineBeyond)
{
    with_started_board([](rig &r, machine::companion &) {
        EXPECT_TRUE(cli_argument_count(1, 1, 2, "x <a> [b]"));
        EXPECT_TRUE(cli_argument_count(2, 1, 2, "x <a> [b]"));
        EXPECT_EQ(cli_number("2", 2, 16, "Depth"), 2u);
        EXPECT_EQ(cli_number("0x10", 2, 16, "Depth"), 16u);
        EXPECT_EQ(cli_drive(std::to_string(MAX_DRIVES - 1).c_str()), MAX_DRIVES - 1);
        EXPECT_EQ(cli_unit(std::to_string(MAX_UNITS - 1).c_str()), MAX_UNITS - 1);

        const auto expect_refused = [&](bool passed, const char *line) {
            EXPECT_FALSE(passed) << line;
            EXPECT_TRUE(r.logged(line)) << line;
            r.clear_log();
        };
        expect_refused(cli_argument_count(0, 1, 2, "x <a> [b]"), "Usage: x <a> [b]");
        expect_refused(cli_argument_count(3, 1, 2, "x <a> [b]"), "Usage: x <a> [b]");
        expect_refused(cli_number("1", 2, 16, "Depth").has_value(), "Depth is invalid! (must be 2-16)");
        expect_refused(cli_number("17", 2, 16, "Depth").has_value(), "Depth is invalid! (must be 2-16)");
        expect_refused(cli_drive(std::to_string(MAX_DRIVES).c_str()).has_value(), "Not a valid drive number");
        expect_refused(cli_drive("0x100000000").has_value(), "Not a valid drive number");
        expect_refused(cli_unit(std::to_string(MAX_UNITS).c_str()).has_value(), "Not a valid unit number");
    });
}

TEST(LineEditor, MakesPrintableLinesOfAnyKeys)
{
    with_started_board([](rig &, machine::companion &) {
        spoiler dice(1);
        unsigned lines = 0;
        interrupts_off lock;
        for (unsigned keys = 0; keys < 100'000; keys++) {
            constexpr u8 COMMON[] = {'a', ' ', '7', '\b', 0x1B, '[', 'A', 'B', 'D', '\r', '\n', 0x9B, 0x7F};
            const u8 key = dice.chance(3) ? COMMON[dice.pick(std::size(COMMON))] : u8(' ' + dice.pick(224));
            if ((key == '\r' || key == '\n') && !dice.chance(30))
                continue;  // or hardly any line would get too long
            const char *line = cli_edit_line(key);
            if (!line)
                continue;
            lines++;
            ASSERT_LE(strlen(line), CLI_MAX_LINE);
            ASSERT_TRUE(*line &&
                        std::ranges::all_of(std::string_view(line), [](u8 c) { return c >= ' ' && c <= '~'; }));
        }
        EXPECT_GT(lines, 100u);
    });
}

}  // namespace
}  // namespace tarvo::test
