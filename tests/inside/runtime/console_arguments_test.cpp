// The checks of a console command's arguments.
#include "firmware/base/limits.h"
#include "firmware/runtime/console/arguments.h"
#include "tests/inside/started_board.h"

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
        EXPECT_EQ(cli_keyword("stop", {"start", "stop"}), 1u);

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
        expect_refused(cli_keyword("st", {"start", "stop"}).has_value(), "'st' is not one of: start stop");
    });
}

}  // namespace
}  // namespace tarvo::test
