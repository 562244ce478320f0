// The parts of the console that no command switches on: the queue watch and the registry of built-in tests.
#include "firmware/commands/cli/watchers.h"
#include "firmware/runtime/console/unit_tests.h"
#include "tests/support/console_calls.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

TEST(QueueWatch, NamesARequestOnceItHasWaitedTooLong)
{
    constexpr u32 FOUR_SECONDS = 400'000;
    in_own_process([] {
        guarded_volume r(RAID0);
        r.console("log all");
        cli_queue_watch_threshold = FOUR_SECONDS;
        r.disk(1).go_silent(machine::sata_device::silence::until_reset);

        const thread reader("reader", [&] { EXPECT_TRUE(r.reads_back(0x15)); });
        msleep(3000);
        EXPECT_FALSE(r.logged("QW:"));
        EXPECT_TRUE(r.wait_for_log("QW:outs_phys[D001]", 4));
        cli_queue_watch_threshold = 0;
        EXPECT_TRUE(r.logged("lreq(U00 blk=0x000000015"));
    });
}

TEST(UnitTestRegistry, RunsNothingAfterAFailedSetup)
{
    static std::string calls;
    static constexpr unit_test_operations operations = {[](void *fails) { return calls += 's', int{fails != nullptr}; },
                                                        [](void *) { return calls += 'r', 7; },
                                                        [](void *) { calls += 't'; }};
    EXPECT_EQ(unit_test_setup_run_teardown(&operations, nullptr, nullptr), 7);
    EXPECT_EQ(unit_test_setup_run_teardown(&operations, &calls, nullptr), UNIT_TEST_SETUP_FAILED);
    EXPECT_EQ(calls, "srts");
}

}  // namespace
}  // namespace tarvo::test
