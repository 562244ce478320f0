// The surface scan builds a new volume's redundancy, and finds what has gone wrong on the disks unseen.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

constexpr u16 AT_ONCE = 1;

surface_status_reply scan_status()
{
    return host::bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply)).as<surface_status_reply>();
}

bool passes_reach(u32 count)
{
    return eventually([=] { return scan_status().pass_count[0] >= count; }, 600);
}

// Each volume is scanned once after every start.
void scan_again(guarded_volume &v)
{
    const u32 passes = scan_status().pass_count[0];
    v.reload();
    ASSERT_TRUE(passes_reach(passes + 1));
}

using SurfaceScan = layout_test;
INSTANTIATE_TEST_SUITE_P(, SurfaceScan, REDUNDANT_LAYOUTS);

TEST_P(SurfaceScan, BuildsTheRedundancyOfANewVolumeWhileTheHostWorks)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed, .blocks_per_drive = 4096, .filled = false});
        for (unsigned bay = 0; bay < v.shape.drives; bay++)
            v.in_bay(bay).poke(0, random_blocks(v.blocks_per_drive, bay));
        EXPECT_TRUE(scan_status().status[0] & SURFACE_STATUS_WAITS_FOR_WRITE);
        ASSERT_TRUE(v.write(0));

        v.start_load();
        v.hurry_load(600);
        v.set_surface_delay(AT_ONCE);
        ASSERT_TRUE(passes_reach(1));
        v.stop_load();

        EXPECT_TRUE(scan_status().status[0] & SURFACE_INIT_COMPLETE.bits);
        EXPECT_EQ(scan_status().percent_initialised[0], 100);
        EXPECT_EQ(v.count_events(EVENT_SURFACE_INITIALISED), 1u);
        EXPECT_TRUE(v.is_redundant());
        EXPECT_TRUE(v.reads_back());
    }
}

TEST_P(SurfaceScan, RepairsUnreadableSectorsThatNobodyHasAskedFor)
{
    guarded_volume v(GetParam(), {.scans = true});
    ASSERT_TRUE(passes_reach(1));
    for (unsigned bay = 0; bay < v.shape.drives; bay++) {
        v.in_bay(bay).damage(100 + bay);
        v.in_bay(bay).damage(v.blocks_per_drive - 1 - 20 * bay);
    }
    v.in_bay(0).damage(500, 12);
    scan_again(v);

    EXPECT_FALSE(v.in_bay(0).is_damaged(0, v.blocks_per_drive));
    EXPECT_FALSE(scan_status().status[0] & SURFACE_INCONSISTENT.bits);
    EXPECT_EQ(v.count_events(EVENT_SURFACE_UNREADABLE), 0u);
    EXPECT_TRUE(v.is_redundant());
    EXPECT_TRUE(v.reads_back());
    EXPECT_EQ(v.info().state, VOL_OK);
    EXPECT_GE(scan_status().blocks_reassigned[0], 2 * v.shape.drives);
}

// A disk may blame the block behind the one that it was asked for.
TEST_P(SurfaceScan, ReportsWhatNobodyCanReadAsUnreadableAndNothingElse)
{
    for (const bool blames_right_block : {true, false}) {
        SCOPED_TRACE(blames_right_block);
        guarded_volume v(GetParam(), {.scans = true, .traits = {.blames_right_block = blames_right_block}});
        ASSERT_TRUE(passes_reach(1));
        const u64 lost = 100;
        for (unsigned bay = 0; bay < v.shape.drives; bay++)
            v.in_bay(bay).damage(lost);
        scan_again(v);

        EXPECT_TRUE(scan_status().status[0] & SURFACE_UNREADABLE_BLOCKS.bits);
        EXPECT_FALSE(scan_status().status[0] & SURFACE_INCONSISTENT.bits);
        EXPECT_NE(v.count_events(EVENT_SURFACE_UNREADABLE), 0u);
        EXPECT_EQ(v.info().state, VOL_OK);
        for (u64 block = 0; block < v.blocks(); block++)
            EXPECT_TRUE(v.reads_back(block) || v.places_of(block).at(0).block == lost) << block;
    }
}

TEST_P(SurfaceScan, TakesTheLossOfADiskForNoDifference)
{
    guarded_volume v(GetParam(), {.scans = true});
    ASSERT_TRUE(passes_reach(1));
    v.in_bay(1).damage(100);
    v.on_data_command(v.in_bay(1), [&, reads = 0u](const machine::ata_command &command, unsigned) mutable {
        // The first read doesn't wait, the next is repaired, and the volume is degraded during the one after that.
        const bool leaves = command.is_read() && command.touches(100) && command.blocks() > 1 && ++reads == 3;
        return leaves ? machine::fault{.after = [&] { v.pull(1); }} : machine::fault{};
    });
    v.reload();
    EXPECT_TRUE(v.reaches(VOL_DEGRADED));
    EXPECT_FALSE(scan_status().status[0] & SURFACE_INCONSISTENT.bits);
}

// A power cut can tear a row that the pass has already left behind.
TEST(SurfaceScanThatAStartHasInterrupted, IsFinishedAndFollowedByAWholeOne)
{
    guarded_volume v(RAID5, {.scans = true});
    ASSERT_TRUE(passes_reach(1));
    std::atomic<bool> half_way = false;
    v.on_data_command(v.in_bay(0), [&](const machine::ata_command &command, unsigned) {
        half_way = half_way || command.lba >= v.blocks_per_drive / 2;
        return machine::fault{.delay_ns = 100 * NS_PER_MS};
    });
    v.reload();
    ASSERT_TRUE(eventually([&] { return half_way.load(); }));
    v.set_surface_delay(0);
    v.restart();
    ASSERT_EQ(scan_status().pass_count[0], 1u);

    v.in_bay(0).poke(0, random_blocks(1, 1));
    v.set_surface_delay(AT_ONCE);
    EXPECT_TRUE(passes_reach(3));
    EXPECT_TRUE(v.is_redundant());
}

// A volume that lacks its redundancy comes first.
TEST(SurfaceScanThatANewVolumeHasInterrupted, BeginsAnewSoon)
{
    guarded_volume v(RAID5, {.scans = true});
    ASSERT_TRUE(passes_reach(1));
    for (const unsigned bay : {4, 5})
        v.plug(bay, v.new_disk());
    ASSERT_TRUE(eventually([] { return host::identify_drive(4) && host::identify_drive(5); }));
    v.on_data_command(v.in_bay(0),
                      [](const machine::ata_command &, unsigned) { return machine::fault{.delay_ns = NS_PER_SECOND}; });
    v.reload();
    ASSERT_TRUE(eventually([] { return scan_status().status[0] & SURFACE_STATUS_SCANNING; }, 600));
    const filled_volume new_one({.level = host::raid_level::raid1, .drives = {4, 5}});
    EXPECT_TRUE(passes_reach(2));
}

TEST(SurfaceScanOfAPlainMirror, TakesNoLongerForAStripOfNoSize)
{
    constexpr u64 BLOCKS = 16384;
    rig r({.disks = 2, .data_blocks = BLOCKS});
    r.disk(1).poke(0, random_blocks(BLOCKS, 1));
    std::atomic<unsigned> reads = 0;
    r.disk(0).on_command([&](const machine::ata_command &command) {
        reads += command.is_read() && command.lba < BLOCKS;
        return machine::fault{};
    });
    host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}, .strip_blocks = 0, .direct = true});
    ASSERT_TRUE(ok(host::write_blocks(0, 0, random_blocks(1, 2))));

    ASSERT_TRUE(passes_reach(1));
    EXPECT_LT(reads, BLOCKS / 32);
    EXPECT_TRUE(same_blocks(r.disk(1).peek(0, BLOCKS), r.disk(0).peek(0, BLOCKS)));
}

TEST(SurfaceScanOfAChangedSector, MendsWhatAMajorityOrTheDataCanDecide)
{
    for (const layout &shape : {TRIPLE_MIRROR, RAID5}) {
        guarded_volume v(shape, {.scans = true});
        ASSERT_TRUE(passes_reach(1));

        // Each copy of a mirror in turn. With parity it is the parity: the one strip of the row that holds no data.
        for (u64 row = 0; row < 3; row++) {
            const u64 first = (10 + row) * guarded_volume::STRIP * shape.data_drives + row;
            unsigned bay = row;
            if (shape.has_parity()) {
                bay = 0 + 1 + 2 + 3;
                for (unsigned strip = 0; strip < shape.data_drives; strip++)
                    bay -= v.places_of(first + strip * guarded_volume::STRIP).at(0).bay;
            }
            v.in_bay(bay).poke(v.places_of(first).at(0).block, random_blocks(1, row));
        }
        scan_again(v);

        EXPECT_TRUE(v.is_redundant());
        EXPECT_TRUE(v.reads_back());
        EXPECT_EQ(scan_status().volume_inconsistencies_repaired[0], shape.has_parity() ? 3u : 0u);
    }
}

TEST(SurfaceScanOfAChangedSector, LetsThreeCopiesDecideInTheFirstPassToo)
{
    guarded_volume v(TRIPLE_MIRROR);
    for (const u64 block : {100, 101, 1000})
        v.in_bay(0).poke(block, random_blocks(1, block));
    v.set_surface_delay(AT_ONCE);
    ASSERT_TRUE(passes_reach(1));

    EXPECT_TRUE(v.is_redundant());
    EXPECT_TRUE(v.reads_back());
}

TEST(SurfaceScanOfAChangedSector, ReportsItAndTouchesNeitherOfTwoCopies)
{
    guarded_volume v(RAID1, {.scans = true});
    ASSERT_TRUE(passes_reach(1));
    EXPECT_FALSE(scan_status().status[0] & SURFACE_INCONSISTENT.bits);
    const bytes good = v.in_bay(1).peek(300), changed = random_blocks(1, 1);
    v.in_bay(0).poke(300, changed);
    scan_again(v);

    EXPECT_TRUE(scan_status().status[0] & SURFACE_INCONSISTENT.bits);
    EXPECT_EQ(v.in_bay(0).peek(300), changed);
    EXPECT_EQ(v.in_bay(1).peek(300), good);
}

TEST_P(SurfaceScan, EndsWhenADiskIsLostAndLetsBackgroundWorkPause)
{
    for (const u64 seed : seeds(2)) {
        guarded_volume v(GetParam(), {.seed = seed});
        const unsigned bay = v.pick(v.shape.drives);
        v.on_data_command(v.in_bay(bay), [&, at = v.pick(60)](const machine::ata_command &, unsigned number) {
            return number == at ? machine::fault{.after = [&] { v.pull(bay); }} : machine::fault{};
        });
        v.set_surface_delay(AT_ONCE);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));

        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        EXPECT_EQ(scan_status().current_volume, SURFACE_NO_CURRENT_VOLUME);
        EXPECT_EQ(scan_status().pass_count[0], 0u);
        EXPECT_TRUE(v.reads_back());
    }
}

// The scan has found that a strip's copies, or its parity, differ, and will mend that once slow writes of the host have
// ended.
TEST(SurfaceScanThatWaits, TakesNoDataFromTheDiskThatHasTakenAnothersPlaceMeanwhile)
{
    for (const layout &shape : {RAID1, RAID5}) {
        SCOPED_TRACE(shape.name);
        guarded_volume v(shape);
        const unsigned exchanged = v.places_of(0)[0].bay;
        const unsigned slow = shape.has_parity() ? (exchanged + 3) % shape.drives : 1;
        const u64 differing = 12;
        v.in_bay(slow).poke(differing, random_blocks(1, 1));

        std::atomic<bool> checked{false}, stopping{false};
        v.on_data_command(v.in_bay(slow), [&](const machine::ata_command &command, unsigned) {
            if (command.is_read()) {
                checked = true;
                return machine::fault{.delay_ns = NS_PER_SECOND};
            }
            return machine::fault{.delay_ns = command.blocks() == 1 ? 15 * NS_PER_SECOND : 0};
        });
        {
            const auto keep_writing = [&](u64 block) {
                while (!stopping)
                    EXPECT_TRUE(v.write(block));
            };
            const thread one("writer", [&] { keep_writing(3); }), other("writer", [&] { keep_writing(4); });
            v.set_surface_delay(AT_ONCE);
            EXPECT_TRUE(eventually([&] { return checked.load(); }));
            msleep(2000);
            v.pull(exchanged);
            v.plug(exchanged, v.new_disk());
            msleep(20'000);
            stopping = true;
        }
        EXPECT_TRUE(v.reads_back(0, differing));
    }
}

TEST(SurfaceScansOfSeveralVolumes, RunSideBySideUnlessTheyShareADisk)
{
    rig r({.disks = 5, .data_blocks = 2048});
    const filled_volume volumes[] = {filled_volume({.level = host::raid_level::raid1, .drives = {0, 1}}),
                                     filled_volume({.level = host::raid_level::raid1, .drives = {0, 1}}),
                                     filled_volume({.level = host::raid_level::raid5, .drives = {2, 3, 4}})};
    const auto all_have_passed = [](const surface_status_reply &status, u32 count) {
        return std::all_of(status.pass_count, status.pass_count + 3, [=](u32 passes) { return passes >= count; });
    };
    ASSERT_TRUE(eventually([&] { return all_have_passed(scan_status(), 1); }, 600));

    r.unload();
    for (unsigned disk = 0; disk < 5; disk++) {
        r.disk(disk).damage(100 + disk);
        r.disk(disk).on_command([](const machine::ata_command &command) {
            return machine::fault{.delay_ns = command.is_read() && command.lba < 2048 ? 100 * NS_PER_MS : 0};
        });
    }
    r.load();

    bool side_by_side = false;
    ASSERT_TRUE(eventually(
        [&] {
            const surface_status_reply status = scan_status();
            const auto scanning = [&](unsigned unit) { return (status.status[unit] & SURFACE_STATUS_SCANNING) != 0; };
            EXPECT_FALSE(scanning(0) && scanning(1));
            side_by_side |= (scanning(0) || scanning(1)) && scanning(2);
            return all_have_passed(status, 2);
        },
        600));

    EXPECT_TRUE(side_by_side);
    for (unsigned disk = 0; disk < 5; disk++)
        EXPECT_FALSE(r.disk(disk).is_damaged(100 + disk));
    for (const filled_volume &volume : volumes)
        EXPECT_TRUE(volume.is_whole());
}

}  // namespace
}  // namespace tarvo::test
