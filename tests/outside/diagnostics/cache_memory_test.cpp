// The two self-tests that overwrite the cache module's memory.
#include "tests/support/backed_volume.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

using errors = std::vector<int>;

constexpr self_test FILL = {3, 1}, VERIFY = {3, 2}, PATTERN_FILL = {2, 0x40};

struct cached_volume : backed_volume {
    using backed_volume::backed_volume;

    bool cache_works_again() { return cache_comes_on() && write_is_posted() && survives_a_cut(); }

    bool survives_a_cut()
    {
        cut_power();
        boot();
        return reads_back();
    }
};

TEST(CacheMemoryTest, EachSubtestPassesAndFindsAStuckBit)
{
    constexpr u32 OFFSET = 5 * MiB + 0x1236;
    cached_volume v;
    for (const u16 subtest : {0x20, 0x40, 0x80, 0x100, 0x200}) {
        SCOPED_TRACE(subtest);
        EXPECT_EQ(result_of({2, subtest}).error, 0);

        // The bit is stuck at the opposite of what the test has left in it.
        const bool stuck_at = subtest == 0x20 || !(v.module().memory()[OFFSET] & 0x08);
        v.module().stick_bit(OFFSET, 3, stuck_at);
        const diag_result result = result_of({2, subtest});
        v.module().heal_memory();
        EXPECT_EQ(result.error, subtest == 0x20 ? 1 : subtest == 0x40 ? 52 : 53);
        EXPECT_EQ(result.data_1, number_logged_after(v, "Cache Start Address = ") + OFFSET / 4 * 4);
        EXPECT_EQ(result.data_2 >> (OFFSET % 4 * 8 + 3) & 1, !stuck_at);
    }
    EXPECT_EQ(result_of({2, 0x60}).error, 255);
    EXPECT_TRUE(v.cache_works_again());
}

TEST(CacheMemoryTest, CorrectedErrorsFailEveryTestUntilTheirCountIsReset)
{
    cached_volume v;
    v.module().weaken(MiB);
    EXPECT_EQ(result_of(PATTERN_FILL).error, 9);
    v.module().heal_memory();

    EXPECT_EQ(errors_of({PATTERN_FILL, FILL, {1, 1}}), (errors{9, 9, 7}));
    EXPECT_EQ((diag_call{DIAG_ECC_COUNT, 0}.get<le32>()), 1u);
    EXPECT_FALSE((diag_call{DIAG_ECC_COUNT, 2}.write()));
    EXPECT_TRUE(ok(diag_call{DIAG_ECC_COUNT, 1}.write()));
    EXPECT_EQ(result_of(PATTERN_FILL).error, 0);
}

TEST(CacheMemoryTest, DirtyDataOutlastsALossOfPowerAtAnyMoment)
{
    for (const u64 seed : seeds(12)) {
        SCOPED_TRACE(command_to_repeat(seed));
        cached_volume v({.seed = seed}, RAID10);
        for (unsigned i = 0; i < 20; i++)
            ASSERT_TRUE(v.write(v.pick(v.blocks() - 8), 8));
        ASSERT_TRUE(v.write_is_posted());
        for (unsigned number = 0; number < 4; number++)
            v.disk(number).answer_late(2 * NS_PER_MS);

        thread cutter(
            "cutter", [&] { msleep(seed % 12 * 15), v.cut_power(); }, thread::hardware);
        ASSERT_TRUE(v.run_until_power_cut([] { (void)run_batch({{2, 0x40, 2}, {2, 0x200, 1000}}); }));
        cutter.join();
        v.boot();
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(cache_comes_on());
    }
}

TEST(CacheMemoryTest, DataPreservedForAbsentDrivesIsLeftAlone)
{
    cached_volume v({}, RAID1);
    ASSERT_TRUE(v.write_is_posted());
    v.cut_power();
    v.pull(0);
    v.pull(1);
    v.restart();

    const bytes before(v.module().memory().begin(), v.module().memory().end());
    EXPECT_EQ(errors_of({PATTERN_FILL, FILL, VERIFY}), (errors{15, 14, 1}));
    EXPECT_TRUE(std::ranges::equal(before, v.module().memory()));

    v.cut_power();
    v.plug(0, v.disk(0));
    v.plug(1, v.disk(1));
    v.boot();
    EXPECT_TRUE(v.reads_back());
}

TEST(RetentionTest, AVerifyWithoutAFillLeavesDirtyDataProtected)
{
    cached_volume v;
    ASSERT_TRUE(v.write_is_posted());
    EXPECT_EQ(result_of(VERIFY).error, 1);
    EXPECT_TRUE(v.survives_a_cut());
}

TEST(RetentionTest, CountsFiveLossesOfPowerWithTheCacheOffAndPasses)
{
    cached_volume v;
    ASSERT_TRUE(v.write_is_posted());
    ASSERT_EQ(result_of(FILL).error, 0);

    for (unsigned reboot = 1; reboot <= 5; reboot++) {
        SCOPED_TRACE(reboot);
        EXPECT_FALSE(host::is_on(host::sense_cache()));
        EXPECT_FALSE(v.write_is_posted());
        EXPECT_THROW(host::set_cache(), host::management_error);
        EXPECT_EQ(result_of(PATTERN_FILL).error, 15);
        ASSERT_TRUE(v.survives_a_cut());
        EXPECT_TRUE(v.logged(reboot < 5 ? "testing, reboot " + std::to_string(reboot) : "retention data ...PASS"));
    }
    EXPECT_FALSE(v.logged("FBWC - Timeout"));
    EXPECT_EQ(result_of(VERIFY).error, 0);
    v.clear_log();
    EXPECT_TRUE(v.cache_works_again());
    EXPECT_FALSE(v.logged("DIAGS"));
}

TEST(RetentionTest, TheHostMayEndItEarlyAndTheCacheWorksAtOnce)
{
    cached_volume v;
    for (const unsigned reboots : {0, 2}) {
        ASSERT_TRUE(cache_comes_on());
        ASSERT_EQ(result_of(FILL).error, 0);
        for (unsigned i = 0; i < reboots; i++)
            ASSERT_TRUE(v.survives_a_cut());
        EXPECT_EQ(result_of(VERIFY).error, 0);
        EXPECT_TRUE(v.cache_works_again()) << reboots;
    }
}

// A later backup that succeeds clears the error, but doesn't bring the pattern back.
TEST(RetentionTest, FailsAfterAFailedBackup)
{
    for (const unsigned later_cuts : {0, 3}) {
        cached_volume v;
        ASSERT_EQ(result_of(FILL).error, 0);
        ASSERT_TRUE(v.survives_a_cut());
        v.misbehave({.backup = BACKUP_ECC_ERROR});
        ASSERT_TRUE(v.survives_a_cut());
        v.misbehave({});
        for (unsigned i = 0; i < later_cuts; i++)
            ASSERT_TRUE(v.survives_a_cut());

        EXPECT_FALSE(v.logged("...PASS"));
        const int error = result_of(VERIFY).error;
        EXPECT_TRUE(error == 11 || (later_cuts != 0 && error == 1)) << error;
    }
}

TEST(RetentionTest, FailsWhenAByteHasNotLasted)
{
    constexpr u32 OFFSET = SMALL_MODULE_BYTES - 4;
    cached_volume v;
    ASSERT_EQ(result_of(FILL).error, 0);
    v.module().memory()[OFFSET] ^= 1;
    const diag_result result = result_of(VERIFY);
    EXPECT_EQ(result.error, 1);
    EXPECT_EQ(result.data_1, number_logged_after(v, "module start address: ") + OFFSET);

    ASSERT_EQ(result_of(FILL).error, 0);
    v.module().memory()[16 * KiB] ^= 1;
    for (unsigned i = 0; i < 5; i++)
        ASSERT_TRUE(v.survives_a_cut());
    EXPECT_TRUE(v.logged("retention data ...FAIL"));
    EXPECT_EQ(result_of(VERIFY).error, 13);
    EXPECT_FALSE(v.write_is_posted());
}

TEST(RetentionTest, NeedsAChargedSource)
{
    cached_volume v;
    v.misbehave({.charge_ns = 100 * NS_PER_SECOND});
    EXPECT_FALSE(run_batch({FILL}));
    EXPECT_TRUE(v.logged("The requirements for the Data Retention Test are not met"));
}

}  // namespace
}  // namespace tarvo::test
