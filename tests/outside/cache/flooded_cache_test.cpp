// More writes than the cache module has room for, while their volume is lost under them.
#include <random>
#include <regex>

#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

constexpr unsigned WRITERS = 24;
constexpr u64 MORE_THAN_THE_MODULE = 20000;

// Calls write(block, count) from many threads until `over`, and counts those that have come to an end.
class flood {
public:
    flood(u64 seed, u64 blocks, std::function<void(u64 block, u64 count)> write)
    {
        for (unsigned i = 0; i < WRITERS; i++)
            writers_.emplace_back("writer", [=, this] {
                for (std::mt19937_64 dice(seed * WRITERS + i); !over; msleep(10)) {
                    const u64 count = 1 + dice() % 64;
                    write(dice() % (blocks - count), count);
                }
                ended_++;
            });
    }

    std::atomic<bool> over{false};

    testing::AssertionResult ends()
    {
        over = true;
        if (eventually([this] { return ended_ == WRITERS; }))
            return testing::AssertionSuccess();
        return testing::AssertionFailure() << WRITERS - ended_ << " writes were never answered";
    }

private:
    std::atomic<unsigned> ended_{0};
    std::vector<thread> writers_;
};

bool writes_wait_for_lines(rig &r)
{
    return std::regex_search(r.console("show cache"), std::regex(R"(retry_wait_total *\[ *3\])"));
}

TEST(FloodedCache, AVolumeThatFailsHoldsUpNoWriteAndHasAllThatWasAnsweredWhenItIsBack)
{
    for (const u64 seed : seeds(2)) {
        SCOPED_TRACE(command_to_repeat(seed));
        guarded_volume volume(RAID0,
                              {.seed = seed, .blocks_per_drive = MORE_THAN_THE_MODULE / 2, .server = SMALL_MODULE});
        volume.plug(2, volume.new_disk(1024));
        ASSERT_TRUE(eventually([] { return host::identify_drive(2).has_value(); }));
        filled_volume bystander({.drives = {2}});
        host::set_cache();
        for (unsigned disk : {0, 1})
            volume.disk(disk).answer_late(100 * NS_PER_MS);

        volume.run_until_power_cut([&] {
            flood writes(seed, volume.blocks(), [&](u64 block, u64 count) { EXPECT_TRUE(volume.write(block, count)); });
            EXPECT_TRUE(eventually([&] { return writes_wait_for_lines(volume); }));
            sleep_ns(volume.pick(NS_PER_SECOND));
            volume.allow_errors();
            volume.pull(0);
            for (u64 version = 2; version < 12; version++)
                bystander.refill(version);
            EXPECT_TRUE(volume.reaches(VOL_FAILED));
            EXPECT_TRUE(writes.ends());
            EXPECT_TRUE(bystander.is_whole());

            if (seed % 2) {
                volume.plug(0, volume.disk(0));
                EXPECT_TRUE(eventually([] { return host::identify_drive(0).has_value(); }));
                EXPECT_TRUE(eventually([] { return host::sense_unit_status(0).media_exchanged; }));
                EXPECT_NO_THROW(host::accept_media(0));
                volume.allow_errors(false);
                EXPECT_TRUE(volume.reads_back());
                host::flush_cache();
                EXPECT_TRUE(volume.reads_back());
            }
            volume.cut_power();
        });
        if (!volume.server().device(0))
            volume.plug(0, volume.disk(0));
        volume.restart();
        if (volume.info().state == VOL_FAILED) {  // or the power went before the other disk had heard of the loss
            EXPECT_NO_THROW(host::accept_media(0));
        }
        EXPECT_EQ(volume.info().state, VOL_OK);
        volume.allow_errors(false);
        EXPECT_TRUE(volume.reads_back());
        EXPECT_TRUE(bystander.is_whole());
    }
}

TEST(FloodedCache, NoWriteToADeletedVolumeReachesTheNextOne)
{
    for (const u64 seed : seeds(2)) {
        SCOPED_TRACE(command_to_repeat(seed));
        rig r({.disks = 2, .data_blocks = MORE_THAN_THE_MODULE, .seed = seed, .server = SMALL_MODULE});
        const unsigned doomed = filled_volume({.drives = {0}, .blocks = MORE_THAN_THE_MODULE}).unit;
        filled_volume bystander({.drives = {1}});
        host::set_cache();
        r.disk(0).answer_late(100 * NS_PER_MS);

        r.run_until_power_cut([&] {
            flood writes(seed, MORE_THAN_THE_MODULE, [=](u64 block, u64 count) {
                std::ignore = host::write_blocks(doomed, block, bytes(count * BLOCK_BYTES, 0xDD));
            });
            EXPECT_TRUE(eventually([&] { return writes_wait_for_lines(r); }));
            sleep_ns(seed * 7 * NS_PER_MS);
            writes.over = true;
            host::delete_volume(doomed);
            const filled_volume next({.drives = {0}, .blocks = 4096});
            EXPECT_EQ(next.unit, doomed);
            EXPECT_TRUE(writes.ends());
            host::flush_cache();
            EXPECT_TRUE(next.is_whole());
            EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 4096), next.data));
            EXPECT_TRUE(bystander.is_whole());
            r.cut_power();
        });
    }
}

}  // namespace
}  // namespace tarvo::test
