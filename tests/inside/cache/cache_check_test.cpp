// "show cache_check" on line tables that are broken by hand.
#include "firmware/cache/lines/line_table.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/support/backed_volume.h"

namespace tarvo::test {
namespace {

TEST(CacheCheck, FindsEachKindOfDamage)
{
    const struct {
        void (*damage)(u32 line, u32 other);
        const char *finding;
    } rows[] = {
        {[](u32, u32) {}, "integrity... OK"},
        {[](u32 line, u32 other) { line_entry(other).tag = line_entry(line).tag; }, "has DUPLICATE TAG"},
        {[](u32 line, u32) { line_entry(line).set++; }, "which indicates SET="},
        {[](u32 line, u32) { line_entry(line).tag += CACHE_SETS; }, "not listed in SET"},
        {[](u32 line, u32) { line_entry(line).unit++; }, "does not match TAG"},
        {[](u32 line, u32 other) { line_entry(line).set_prev = other; }, "has incorrect prev pointer"},
        {[](u32 line, u32) { line_entry(line).set_next = line; }, "contains more than"},
        {[](u32 line, u32) { line_entry(line).set_next = 0x7FFFFFF; }, "contains more than"},
    };
    in_own_process([&] {
        backed_volume v;
        ASSERT_TRUE(v.write(64, 64));
        host::flush_cache();

        for (const auto &row : rows) {
            u32 line, other;
            cache_line_entry sound[2];
            {
                interrupts_off lock;
                sound[0] = line_entry(line = find_line_in_set(2, 0));
                sound[1] = line_entry(other = find_line_in_set(3, 0));
                row.damage(line, other);
            }
            const std::string answer = v.console("show cache_check");
            EXPECT_NE(answer.find(row.finding), answer.npos) << answer;
            EXPECT_EQ(answer.find("OK\n") != answer.npos, &row == rows) << answer;

            interrupts_off lock;
            line_entry(line) = sound[0];
            line_entry(other) = sound[1];
        }
    });
}

}  // namespace
}  // namespace tarvo::test
