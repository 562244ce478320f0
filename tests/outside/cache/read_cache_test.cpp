// Reads through the cache, on boards without a cache module: what the disks see of them, and that none is ever old.
#include <random>
#include <regex>
#include <set>

#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

constexpr u64 LINE = host::CACHE_LINE_BLOCKS;

bytes fill(unsigned unit, u64 seed)
{
    const bytes data = random_blocks(host::find_volume(unit)->blocks, seed);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
    return data;
}

// Afterwards the volume can be read without its disks.
void pull_into_cache(rig &r, unsigned disks, const filled_volume &volume)
{
    const u64 blocks = volume.data.size() / BLOCK_BYTES;
    for (int pass = 0; pass < 3; pass++)
        ASSERT_TRUE(streams(volume.unit, volume.data, 0, blocks, 8));
    const disk_traffic traffic(r, disks);
    ASSERT_TRUE(streams(volume.unit, volume.data, 2 * LINE, blocks - 4 * LINE, LINE));
    ASSERT_EQ(traffic.reads.commands, 0u);
}

using ReadAhead = testing::TestWithParam<volume_shape>;
INSTANTIATE_TEST_SUITE_P(Levels, ReadAhead, testing::ValuesIn(EVERY_SHAPE), testing::PrintToStringParamName());

TEST_P(ReadAhead, AStreamGivesTheDisksFewLongReadsAndNoneBeyondTheVolume)
{
    const volume_shape &shape = GetParam();
    constexpr machine::board BOARDS[] = {machine::board::split_6_4, machine::board::eight_port,
                                         machine::board::lone_ahci6};
    rig r({.disks = shape.drives, .server = {.kind = BOARDS[shape.drives % 3]}});
    const unsigned unit = host::create_volume(shape.request(9 * 768, 128));
    const host::volume_info volume = *host::find_volume(unit);
    const bytes data = fill(unit, 1);

    for (const bool degraded : {false, true}) {
        if (degraded && shape.level == raid0)
            break;
        if (degraded)
            host::fail_drive(0);
        host::set_cache();

        const disk_traffic traffic(r, shape.drives);
        ASSERT_TRUE(streams(unit, data, 3, volume.blocks, 8));
        msleep(100);
        EXPECT_LT(traffic.reads.commands, volume.blocks / 8 / 6) << "degraded: " << degraded;
        EXPECT_LE(traffic.reads.blocks, volume.blocks * (degraded ? 20 : 11) / 10) << "degraded: " << degraded;
        EXPECT_LE(traffic.end, volume.offset + volume.blocks_per_drive);
    }
    EXPECT_TRUE(cache_is_consistent(r));
}

TEST(ReadCache, ScatteredReadsCostTheDisksOnlyTheirOwnBlocks)
{
    rig r({.disks = 2, .data_blocks = 1 << 20});
    const unsigned unit = host::create_volume({.drives = {0, 1}});
    host::set_cache();

    const disk_traffic traffic(r, 2);
    std::mt19937_64 dice;
    bytes buffer(8 * BLOCK_BYTES);
    for (int i = 0; i < 400; i++)
        ASSERT_TRUE(ok(host::read_blocks(unit, dice() % (1 << 18) * 8, buffer)));
    EXPECT_EQ(traffic.reads.commands, 400u);
    EXPECT_EQ(traffic.reads.blocks, 400u * 8);
}

TEST(ReadCache, SeveralStreamsThatTogetherExceedTheCacheAreEachReadOnce)
{
    constexpr u64 STREAMS = 3, LENGTH = 14 * MiB / BLOCK_BYTES;
    rig r({.disks = 2, .data_blocks = STREAMS * LENGTH / 2, .traits = {}});
    const unsigned unit = host::create_volume({.drives = {0, 1}});
    const bytes data = fill(unit, 1);
    host::set_cache();

    const disk_traffic traffic(r, 2);
    {
        std::vector<thread> readers;
        for (u64 i = 0; i < STREAMS; i++)
            readers.emplace_back("stream",
                                 [&, i] { EXPECT_TRUE(streams(unit, data, i * LENGTH, (i + 1) * LENGTH, 64 + i)); });
    }
    EXPECT_LT(traffic.reads.commands, STREAMS * LENGTH / 64 / 3);
    EXPECT_LT(traffic.reads.blocks, STREAMS * LENGTH * 12 / 10);
    EXPECT_TRUE(cache_is_consistent(r));
}

// Reading ahead saves a solid-state drive no seeks, and what it reads for nobody keeps the other streams waiting.
TEST(ReadCache, ABusySolidStateDriveIsNotReadAheadOf)
{
    constexpr u64 STREAMS = 10, LENGTH = 1024, READ = 8;
    for (const bool solid_state : {false, true}) {
        rig r({.disks = 1, .traits = {.rotation_rate = u16(solid_state ? 1 : 7200)}});
        const unsigned unit = host::create_volume({.drives = {0}});
        const bytes blank(STREAMS * LENGTH * BLOCK_BYTES);
        host::set_cache();
        r.disk(0).answer_late(NS_PER_MS);

        const disk_traffic traffic(r, 1);
        {
            std::vector<thread> readers;
            for (u64 i = 0; i < STREAMS; i++)
                readers.emplace_back("stream",
                                     [&, i] { EXPECT_TRUE(streams(unit, blank, i * LENGTH, (i + 1) * LENGTH, READ)); });
        }
        const u64 reads = STREAMS * LENGTH / READ;
        EXPECT_EQ(traffic.reads.commands > reads / 2, solid_state) << traffic.reads.commands << " of " << reads;
    }
}

// Reading backwards turns the order of the lines round, so a long read-ahead gets none that lie side by side.
TEST(ReadCache, ReadAheadsIntoScatteredLinesDoNotOverflowADrivesList)
{
    constexpr u64 CACHE_BLOCKS = 32 * MiB / BLOCK_BYTES, BLOCKS = CACHE_BLOCKS + 8192;
    rig r({.disks = 1, .data_blocks = BLOCKS, .traits = {}});
    const unsigned unit = host::create_volume({.drives = {0}, .direct = true});
    const bytes blank(BLOCKS * BLOCK_BYTES);
    host::set_cache();

    ASSERT_TRUE(streams(unit, blank, 0, CACHE_BLOCKS, 512));
    for (u64 block = CACHE_BLOCKS; block > 12288; block -= LINE)
        ASSERT_TRUE(streams(unit, blank, block - LINE, block, LINE));
    ASSERT_TRUE(streams(unit, blank, 0, 24576, 512));
    ASSERT_TRUE(streams(unit, blank, CACHE_BLOCKS, BLOCKS, 512));
    EXPECT_TRUE(std::regex_search(r.console("show cache"), std::regex("read_ahead_fatal_err_count *= 0x0+ ")));
}

// The writer stays just ahead of the reader, where the read-aheads are, and the disks take their commands in any order.
TEST(ReadCache, AWriteAtAnyMomentOfAFillIsSeenByEveryLaterRead)
{
    for (const u64 seed : seeds(6)) {
        SCOPED_TRACE(command_to_repeat(seed));
        rig r({.disks = 2, .data_blocks = 2048, .seed = seed});
        filled_volume volume({.drives = {0, 1}, .blocks = 4096});
        host::set_cache();
        std::mt19937_64 dice(seed);
        for (unsigned disk : {0, 1})
            r.disk(disk).on_command([own = std::make_shared<std::mt19937_64>(dice())](const machine::ata_command &) {
                return machine::fault{.delay_ns = (*own)() % (2 * NS_PER_MS)};
            });

        for (u64 block = 0; block < 3000; block += LINE) {
            const u64 ahead = block + LINE + dice() % (dice() % 2 ? 128 : 1000);
            const bytes fresh = random_blocks(1 + dice() % 40, dice());
            thread writer("writer", [&, pause = dice() % (3 * NS_PER_MS), writes = dice() % 3 == 0] {
                if (!writes)
                    return;
                sleep_ns(pause);
                EXPECT_TRUE(ok(host::write_blocks(volume.unit, ahead, fresh)));
                std::ranges::copy(fresh, volume.data.begin() + ahead * BLOCK_BYTES);
            });
            ASSERT_TRUE(streams(volume.unit, volume.data, block, block + LINE, LINE));
        }
        EXPECT_TRUE(streams(volume.unit, volume.data, 0, 4096, LINE));
    }
}

TEST(ReadCache, NoChangeOfTheVolumesLeavesOldLinesBehind)
{
    rig r({.disks = 4, .data_blocks = 2048});
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .blocks = 1024, .alter = never_scan});
    filled_volume other({.drives = {2}, .blocks = 1024});
    host::set_cache();
    const auto still_right = [](const filled_volume &volume) {
        return streams(volume.unit, volume.data, 0, 1024, LINE);
    };
    const auto change_behind_its_back = [&](unsigned disk, u64 seed) {
        other.data = random_blocks(1024, seed);
        r.disk(disk).poke(0, other.data);
    };

    pull_into_cache(r, 4, other);
    host::delete_volume(other.unit);
    change_behind_its_back(3, 1);
    ASSERT_EQ(host::create_volume({.drives = {3}, .blocks = 1024}), other.unit);
    EXPECT_TRUE(still_right(other)) << "deleted and made anew";

    pull_into_cache(r, 4, other);
    pull_into_cache(r, 4, mirror);
    ASSERT_TRUE(ok(renumber({{0, 1}, {1, 0}})));
    std::swap(mirror.unit, other.unit);
    EXPECT_TRUE(still_right(mirror) && still_right(other)) << "renumbered";

    ASSERT_TRUE(ok(change_mirror(mirror.unit, 2, SPLIT_MIRROR, FT_RAID0, 0b01)));
    filled_volume parted = mirror;
    parted.unit = 2;
    parted.refill(2);
    pull_into_cache(r, 4, parted);
    pull_into_cache(r, 4, mirror);
    ASSERT_TRUE(ok(change_mirror(2, mirror.unit, JOIN_MIRROR | JOIN_TAKES_NUMBER, FT_RAID1, 0b11)));
    mirror.data = parted.data;
    EXPECT_TRUE(still_right(mirror)) << "split, and joined to the other half";
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

    pull_into_cache(r, 4, other);
    host::flush_cache(true);
    other.refill(3);
    host::flush_cache(false);
    EXPECT_TRUE(still_right(other)) << "written while the cache was off";

    pull_into_cache(r, 4, other);
    host::set_cache({.uncached_units = u64{1} << other.unit});
    other.refill(4);
    host::set_cache();
    EXPECT_TRUE(still_right(other)) << "written while it was uncached";

    pull_into_cache(r, 4, other);
    r.pull(3);
    ASSERT_TRUE(reaches_state(other.unit, VOL_FAILED));
    change_behind_its_back(3, 5);
    r.plug(3, r.disk(3));
    ASSERT_TRUE(eventually([] { return host::identify_drive(3).has_value(); }));
    host::accept_media(other.unit);
    EXPECT_TRUE(still_right(other)) << "forced back";
}

TEST(ReadCache, AnUnreadableBlockFailsOnlyTheReadsThatAskForIt)
{
    rig r({.disks = 1, .data_blocks = 4096});
    const filled_volume volume({.drives = {0}, .blocks = 4096, .alter = never_scan});
    const auto read_of = [&](u32 block) {
        host::command read{{SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 8, 0}, 8 * BLOCK_BYTES};
        store_be32(&read.cdb[2], block);
        return host::scsi(volume.unit, read);
    };

    // In the first fill, in a near read-ahead and in a deep one.
    const std::set<u32> bad = {72, 200, 3000};
    for (const u32 block : bad)
        r.disk(0).damage(block + 1);
    const u32 sense_without_cache = read_of(72).sense_code();
    ASSERT_NE(sense_without_cache, 0u);

    host::set_cache();
    for (u32 block = 0; block < 4096; block += 8) {
        const host::reply answer = read_of(block);
        ASSERT_EQ(answer.sense_code(), bad.contains(block) ? sense_without_cache : 0) << block;
        ASSERT_TRUE(bad.contains(block) || (answer && same_blocks(answer.data, blocks_of(volume.data, block, 8))))
            << block;
    }
    EXPECT_EQ(host::find_volume(volume.unit)->state, VOL_OK);
}

TEST(ReadCache, SizesInTheRecordPutNoLineOutsideTheMemory)
{
    constexpr size_t WRITE_MIB = 4612, READ_MIB = 4614;
    rig r({.disks = 1, .data_blocks = 4096});
    filled_volume volume({.drives = {0}, .blocks = 4096});
    host::set_cache();

    for (const auto &[write_MiB, read_MiB] : {std::pair{16, 16}, {0, 4000}, {0, 0}}) {
        r.unload();
        stored_record record(r.disk(0));
        record.set(WRITE_MIB, write_MiB, 2);
        record.set(READ_MIB, read_MiB, 2);
        record.seal();
        record.write_both_copies(r.disk(0));
        r.clear_log();
        r.load();

        EXPECT_TRUE(r.logged("Initializing cache: Write=0 MiB, Read=32 MiB"));
        volume.refill(read_MiB);
        EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 4096), volume.data));
        pull_into_cache(r, 1, volume);
    }
}

}  // namespace
}  // namespace tarvo::test
