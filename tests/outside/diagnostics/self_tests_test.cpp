// The queue of self-tests, and those of shared RAM and of the links.
#include "host/cache.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/moving_volume.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

using errors = std::vector<int>;

constexpr u64 DATA_BLOCKS = 1024;
constexpr u64 LINK_TEST_BLOCK = DATA_BLOCKS + 65504;
const rig_options SMALL_DISKS = {.data_blocks = DATA_BLOCKS};

TEST(SelfTests, PassOnGoodHardwareAndSayWhatIsNotThere)
{
    rig r(SMALL_DISKS);
    EXPECT_EQ(errors_of({{1, 0x107}, {5, 1}, {8, 2}, {12, 1}, {12, 2}, {12, 4}, {12, 8}, {12, 16}, {15, 1}, {15, 16}}),
              errors(13, 0));
    EXPECT_TRUE(logged_in_order(r, {"0000: 01 00 07 01 01 00 00 00 ", "Normal Test", "Turbo Test", "FBT Test Passed",
                                    "BLINK TIME = 5", "PASSED: SAS Pattern Test, error = 0"}));
    EXPECT_EQ(errors_of({{1, 8}, {5, 2}, {8, 1}, {12, 3}, {15, 2}}), errors(5, 255));

    EXPECT_EQ(result_of({2, 0x40}).error, 153);
    EXPECT_FALSE(run_batch({{3, 1}}));
    const auto offered = diag_call{DIAG_SUPPORTED_TESTS}.get<diag_supported_tests>();
    EXPECT_EQ(offered.subtests[3], 0);
    EXPECT_EQ(offered.subtests[15], 0x51);

    for (unsigned bay = 0; bay < 4; bay++)
        r.pull(bay);
    ASSERT_TRUE(eventually([] { return host::list_drives().empty(); }));
    EXPECT_EQ(result_of({8, 2}).error, 132);
}

TEST(SelfTests, AnUnknownOneEndsTheBatchAndTheTableKeepsItsFirstSixteenResults)
{
    rig r({.disks = 1});
    EXPECT_TRUE(ok(run_batch({})));
    EXPECT_FALSE(run_batch({{12, 1}, {77, 5}, {12, 2}}));
    std::vector<diag_result> results = fetch_results();
    ASSERT_EQ(results.size(), 2u);
    EXPECT_EQ(std::tuple(+results[1].test, +results[1].error, results[1].subtest.get()), std::tuple(77, 255, 77));

    std::vector<self_test> many;
    for (u16 i = 0; i < 255; i++)
        many.push_back({12, static_cast<u16>(0x100 + i)});
    EXPECT_TRUE(ok(run_batch(many)));
    results = fetch_results();
    ASSERT_EQ(results.size(), 16u);
    EXPECT_EQ(results[15].subtest, 0x10F);
    EXPECT_TRUE(fetch_results().empty());
}

TEST(SelfTests, FindAStuckBitInSharedRam)
{
    rig r({.disks = 0});
    for (const u16 subtest : {1, 2, 4}) {
        r.clear_log();
        diag_result result;
        thread tool("tool", [&] { result = result_of({1, subtest}); });
        ASSERT_TRUE(eventually([&] { return r.logged("end_addr"); }));
        const u64 address = number_logged_after(r, "start_addr = ") + 0x1230;
        for (; !r.logged("Test Failed") && !tool.finished(); msleep(1))
            *reinterpret_cast<u32 *>(address) |= 0x400;
        tool.join();

        EXPECT_EQ(result.error, 1) << subtest;
        EXPECT_EQ(result.data_1, address);
        EXPECT_EQ(result.data_2 & 0x400, 0u);
    }
}

TEST(SelfTests, NameTheDriveWhoseLinkFails)
{
    constexpr int WRITE_FAILED = 133, READ_FAILED = 134, DATA_DIFFERS = 135;
    for (const int error : {WRITE_FAILED, READ_FAILED, DATA_DIFFERS}) {
        rig r(SMALL_DISKS);
        machine::disk &disk = r.disk(2);
        disk.on_command([&](const machine::ata_command &command) {
            if (command.lba != LINK_TEST_BLOCK || command.is_write() != (error == WRITE_FAILED))
                return machine::fault{};
            if (error != DATA_DIFFERS)
                return machine::fault{machine::fault::link_error};
            bytes block = disk.peek(LINK_TEST_BLOCK + 15);
            block[511] ^= 1;
            disk.poke(LINK_TEST_BLOCK + 15, block);
            return machine::fault{};
        });
        EXPECT_EQ(result_of({12, 2, 3}).error, error);
        EXPECT_TRUE(logged_in_order(
            r, {"FAILED: Write/Read/Compare to D002 [SN:" + disk.serial_number(), "path = 1 BOX 0 BAY 3"}));
    }
}

struct SelfTestsUnderLoad : layout_test {};
INSTANTIATE_TEST_SUITE_P(Levels, SelfTestsUnderLoad, testing::Values(RAID0, RAID1, RAID10, TRIPLE_MIRROR, RAID5),
                         testing::PrintToStringParamName());

// The volume reaches up to the metadata area.
TEST_P(SelfTestsUnderLoad, ChangeNoByteOfTheVolume)
{
    guarded_volume v(GetParam(), {.server = {.cache_module = {{8 * MiB}}}});
    host::set_cache();
    v.start_load();
    thread hurry("hurry", [&] { v.run_load(300); });
    EXPECT_EQ(errors_of({{2, 0x40}, {8, 2}, {1, 2}, {2, 0x20}, {12, 1, 5}, {3, 1}, {3, 2}}), errors(7, 0));
    hurry.join();
    v.run_load(100);
    v.stop_load();

    EXPECT_TRUE(v.reads_back());
    EXPECT_TRUE(host::is_on(host::sense_cache()));
    v.cut_power();
    v.boot();
    EXPECT_TRUE(v.reads_back());
}

TEST(SelfTests, ALongBatchGivesWayToWhoeverWaitsForIt)
{
    const struct {
        const char *what;
        std::function<void(rig &)> act;
    } waiters[] = {
        {"a new volume",
         [](rig &) {
             host::create_volume({.drives = {2, 3}});
         }},
        {"the cache's settings", [](rig &) { host::set_cache(); }},
        {"a pause", [](rig &) { EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {}))); }},
    };
    for (const self_test test : {self_test{1, 2, 1000}, {2, 0x40, 1000}, {8, 4}, {5, 1, 20}}) {
        for (const auto &waiter : waiters) {
            SCOPED_TRACE(testing::Message() << "test " << test.test << ", " << waiter.what);
            rig r({.data_blocks = DATA_BLOCKS, .server = {.cache_module = {{8 * MiB}}}});
            const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
            host::set_cache();
            r.disk(3).answer_late(NS_PER_MS);

            thread tool("tool", [&] { EXPECT_FALSE(run_batch({{12, 1}, test, {12, 2}})); });
            ASSERT_TRUE(r.wait_for_log("PASSED: SAS Pattern Test"));
            msleep(50);
            const u64 start_ns = clock_ns();
            waiter.act(r);
            tool.join();
            EXPECT_LT(clock_ns() - start_ns, 3 * NS_PER_SECOND);
            EXPECT_EQ(fetch_results().size(), 1u);
            EXPECT_TRUE(volume.is_whole());
        }
    }
}

TEST(SelfTests, ALongBatchLetsARequestForEventsTimeOut)
{
    rig r(SMALL_DISKS);
    thread tool("tool", [] { EXPECT_FALSE(run_batch({{1, 2, 1000}})); });
    ASSERT_TRUE(r.wait_for_log("Diagnostic Test Command"));
    const u64 start_ns = clock_ns();
    EXPECT_TRUE(ok(notify_on_event(NOTIFY_DISCARD_QUEUED | 5 << NOTIFY_TIMEOUT_SHIFT)));
    EXPECT_LT(clock_ns() - start_ns, 10 * NS_PER_SECOND);
    EXPECT_FALSE(tool.finished());
    EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
    tool.join();
}

TEST(SelfTests, ALongBatchKeepsNoSpareFromItsVolume)
{
    for (const self_test test : {self_test{2, 0x40, 100000}, {5, 1, 20}}) {
        SCOPED_TRACE(test.test);
        guarded_volume v(RAID5, {.spares = 1, .server = {.cache_module = {{8 * MiB}}}});
        v.start_load();
        thread tool("tool", [&] { EXPECT_FALSE(run_batch(std::vector(100, test))); });
        ASSERT_TRUE(v.wait_for_log("Diagnostic Test Command"));
        v.on_data_command(v.disk(1), [](auto &, unsigned) { return machine::fault{machine::fault::device_fault}; });
        EXPECT_TRUE(v.reaches_state_with_spare());
        EXPECT_FALSE(tool.finished());

        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        tool.join();
        v.stop_load();
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(v.is_redundant());
    }
}

TEST(SelfTests, LeaveAnExpansionItsMemoryAndGiveWayToAReadThatWaitsForIt)
{
    moving_rig r;
    volume_ledger &ledger = r.add_volume({.drives = {0, 1}, .strip_blocks = 16});
    r.slow_disks_down(20 * NS_PER_MS);
    host::change_volume(0, {.drives = {{0, 1, 2}}, .blocks = ledger.volume.blocks});
    ASSERT_TRUE(reaches_state(0, VOL_EXPANDING));
    EXPECT_EQ(errors_of({{2, 0x40}, {3, 1}}), errors(2, 15));

    thread tool("tool", [&] { EXPECT_FALSE(run_batch({{5, 1, 20}, {5, 1, 20}})); });
    ASSERT_TRUE(r.wait_for_log("BLINK TIME"));
    ASSERT_TRUE(is_being_transformed(0));
    r.slow_disks_down(0);
    r.check_every_block();
    tool.join();
    r.finish_moves();
    r.check_every_block();
}

// The batch comes from the management processor, which knows nothing of the host's plans.
TEST(SelfTests, ALongBatchGivesWayToAnUnload)
{
    machine::server_options server = polled_server();
    server.cache_module = {8 * MiB};
    rig r({.data_blocks = DATA_BLOCKS, .server = server});
    const filled_volume volume({.level = host::raid_level::raid5, .drives = {0, 1, 2}});
    host::set_cache();

    const host::command batch = {diag_call{DIAG_QUEUE_TESTS, 1}.cdb(CISS_BMIC_WRITE), 0, {2, 0, 0x40, 0, 0, 0, 1, 0}};
    r.server().management().hand_over(window_command(r, {}, batch), batch.out);
    ASSERT_TRUE(r.wait_for_log("Cache Pattern Fill Test"));
    const u64 start_ns = clock_ns();
    r.unload();
    EXPECT_LT(clock_ns() - start_ns, 5 * NS_PER_SECOND);
    r.load();
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
}

}  // namespace
}  // namespace tarvo::test
