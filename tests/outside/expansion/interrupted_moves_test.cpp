// A move meets a loss of power, a lost drive, unreadable blocks and a damaged checkpoint.
#include "firmware/protocol/cache_areas.h"
#include "firmware/records/volumes/expand_progress.h"
#include "host/cache.h"
#include "host/repair.h"
#include "tests/support/filled_volume.h"
#include "tests/support/moving_volume.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

constexpr u32 MEDIUM_ERROR = 0x031100;

// Cuts the power at one of the disks' writes, of data or of the record: before it, in the middle of it, or after it.
// Reads count once. False when `work` has ended before that moment.
bool cut_at(moving_rig &r, unsigned moment, const std::function<void()> &work)
{
    std::atomic<int> left = int(moment);
    const auto hook = [&](const machine::ata_command &command) {
        const auto cut = [&r] { r.cut_power(); };
        if (command.is_read() && left-- == 0)
            return machine::fault{.after = cut};
        for (u32 blocks : {0u, command.blocks() / 2, command.blocks()})
            if (command.is_write() && left-- == 0)
                return machine::fault{.only_blocks = blocks, .after = cut};
        return machine::fault{};
    };
    for (unsigned bay = 0; bay < 4; bay++)
        r.disk(bay).on_command(hook);
    const bool was_cut = r.run_until_power_cut(work);
    for (unsigned bay = 0; bay < 4; bay++)
        r.disk(bay).on_command({});
    return was_cut;
}

// Leaves the machine off, in the middle of the `number`th write of data until the move's end.
void cut_in_a_write_of_the_move(moving_rig &r, int number, const std::function<void()> &begin)
{
    std::atomic<int> left = number;
    r.on_data_command([&](const machine::ata_command &command, unsigned) {
        const bool now = command.is_write() && --left == 0;
        return now ? machine::fault{.only_blocks = 8, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut([&] {
        begin();
        std::ignore = reaches_state(0, VOL_OK);
    }));
    r.on_data_command({});
}

void cut_in_a_write_of_the_move(moving_rig &r, const host::volume_change &change, int number)
{
    cut_in_a_write_of_the_move(r, number, [&change] { host::change_volume(0, change); });
}

void cut_before_record_reaches(moving_rig &r, unsigned bay, const std::function<void()> &work)
{
    r.disk(bay).on_command([&](const machine::ata_command &command) {
        const bool of_record =
            command.is_write() && command.blocks() >= stored_record::BLOCKS && command.lba > moving_rig::DATA_BLOCKS;
        return of_record ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut(work));
    r.disk(bay).on_command({});
}

// The drive is pulled as it gets its command with this number.
void pull_at_command(rig &r, unsigned bay, int number)
{
    const auto left = std::make_shared<std::atomic<int>>(number);
    r.disk(bay).on_command([&r, bay, left](const machine::ata_command &) {
        if (--*left == 0)
            r.pull(bay);
        return machine::fault{};
    });
}

u32 sense_of_reading(u64 block)
{
    host::command read{.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, .in_bytes = machine::SECTOR_BYTES};
    store_be32(&read.cdb[2], u32(block));
    return host::scsi(0, read).sense_code();
}

struct cut_case {
    const char *name;
    unsigned stride;  // one seed takes every so many moments
    bool drive_caches_on;
    bool under_load;
};

using PowerCutInAMove = testing::TestWithParam<cut_case>;

// A mirror goes to RAID 0 on the same drives and back, so every chunk lands on data that is still needed or just was.
// It grows each time, and its new end is written as soon as it shows.
TEST_P(PowerCutInAMove, LosesNoAcknowledgedWrite)
{
    const auto [name, stride, drive_caches_on, under_load] = GetParam();
    for (u64 seed : seeds(1)) {
        moving_rig r(seed, 4);
        volume_ledger &volume = r.add_volume({.level = raid1, .drives = {0, 1}, .strip_blocks = 1024, .blocks = 5000});
        if (drive_caches_on)
            turn_drive_caches_on(r, 2);
        r.slow_disks_down(NS_PER_MS);

        unsigned moment = seed % stride;
        for (unsigned whole_moves = 0; whole_moves < 2 && !HasFailure(); moment += stride) {
            SCOPED_TRACE(testing::Message() << "moment " << moment);
            const host::volume_info before = *host::find_volume(0);
            const bytes end = random_blocks(1, moment);
            std::atomic<bool> end_written{false};
            volume.flush();

            const bool was_cut = cut_at(r, moment, [&] {
                host::change_volume(0, {.level = before.level == raid1 ? raid0 : raid1, .blocks = before.blocks + 1});
                under_load ? r.finish_moves() : void(reaches_state(0, VOL_OK));
                end_written = host::write_blocks(0, before.blocks, end) && host::flush_volume(0);
                msleep(30);
            });
            if (was_cut)
                r.boot_as_after_load(drive_caches_on);
            whole_moves = was_cut ? 0 : whole_moves + 1;

            r.finish_moves();
            ASSERT_EQ(host::find_volume(0)->state, VOL_OK);
            r.check_every_block();
            EXPECT_TRUE(!end_written || volume_holds(0, before.blocks, end));
        }
        EXPECT_GT(moment, 50u);
    }
}

INSTANTIATE_TEST_SUITE_P(Expansion, PowerCutInAMove,
                         testing::Values(cut_case{"Idle", 3}, cut_case{"UnderLoad", 11, false, true},
                                         cut_case{"DriveCachesOn", 11, true, true}),
                         [](const auto &test) { return test.param.name; });

TEST(InterruptedMove, GoesOnAfterAnUnloadAndAfterACutInAnotherVolumesChange)
{
    moving_rig r(1, 4);
    r.add_volume({.drives = {0, 1}});
    r.slow_disks_down(200 * NS_PER_MS);
    host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2}, .blocks = 2 * moving_rig::DATA_BLOCKS});
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));
    const unsigned percent = *host::find_volume(0)->expand_percent;
    r.reload();
    EXPECT_GE(host::find_volume(0)->expand_percent, percent);

    // First the module has the new signature and no drive has, and then only the new volume's drive.
    for (const unsigned bay : {3, 0}) {
        cut_before_record_reaches(r, bay, [] { host::create_volume({.drives = {3}}); });
        r.boot();
        ASSERT_EQ(host::find_volume(0)->state, VOL_EXPANDING);
    }

    host::set_cache();
    ASSERT_TRUE(ok(renumber({{0, 5}, {5, 0}})));
    r.boot();
    ASSERT_EQ(host::find_volume(5)->state, VOL_EXPANDING);
    ASSERT_TRUE(ok(renumber({{0, 5}, {5, 0}})));
    r.slow_disks_down(0);
    r.finish_moves();
    r.check_every_block();
}

// The module's memory has been borrowed, and has nothing in it yet.
TEST(InterruptedMove, StartsAfterACutInAnotherVolumesChangeThatCameFirst)
{
    moving_rig r(1, 4);
    r.add_volume({.drives = {0, 1}, .blocks = 4096});
    host::set_cache();
    ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
    host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 4096});
    cut_before_record_reaches(r, 3, [] {
        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        host::create_volume({.drives = {3}});
    });

    r.boot();
    EXPECT_TRUE(r.logged("dirty cache found!"));
    EXPECT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
    r.check_every_block();
}

TEST(InterruptedMove, OutlastsAStartWithADiskOfAnotherConfiguration)
{
    moving_rig r(1, 4);
    const drives its_own = {0, 1, 2};
    const unsigned guest = host::create_volume({.drives = {3}});
    for (int save = 0; save < 50; save++)
        ASSERT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "x"}), {u8(guest)})));
    r.cut_power();
    r.pull(3);
    r.boot();

    r.add_volume({.drives = {0, 1}});
    cut_in_a_write_of_the_move(r, {.drives = its_own}, 9);
    for (unsigned bay : its_own)
        r.pull(bay);
    r.plug(3, r.disk(3));
    r.boot();
    EXPECT_TRUE(r.logged("dirty cache does not match"));
    msleep(10'000);

    r.cut_power();
    r.pull(3);
    for (unsigned bay : its_own)
        r.plug(bay, r.disk(bay));
    r.boot();
    r.finish_moves();
    EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
    r.check_every_block();
}

// While the module erases its flash it can back nothing up.
TEST(InterruptedMove, OutlastsACutDuringTheEraseThatTheRestoreCallsFor)
{
    constexpr std::string_view ERASING = "Flash memory erase has started";
    moving_rig r(1, 4);
    r.add_volume({.drives = {0, 1}});
    cut_in_a_write_of_the_move(r, {.drives = drives{0, 1, 2}, .blocks = 2 * moving_rig::DATA_BLOCKS}, 3);
    r.boot();
    ASSERT_EQ(host::find_volume(0)->state, VOL_EXPANDING);
    for (int i = 0; i < 10000 && !r.logged(ERASING); i++)
        msleep(20);
    ASSERT_TRUE(r.logged(ERASING));
    r.boot();
    r.finish_moves();
    r.check_every_block();
}

TEST(InterruptedMove, WaitsForForgottenDisks)
{
    moving_rig r(1, 4);
    r.add_volume({.drives = {0, 1}});
    cut_in_a_write_of_the_move(r, {.drives = drives{0, 1, 2}}, 9);
    for (const drives &forgotten : {drives{2}, drives{0, 1, 2}}) {
        for (unsigned bay : forgotten)
            r.pull(bay);
        r.boot();
        msleep(60'000);
        EXPECT_FALSE(host::write_blocks(0, 0, random_blocks(1, 1)));
        r.cut_power();
        for (unsigned bay : forgotten)
            r.plug(bay, r.disk(bay));
    }

    r.boot();
    r.finish_moves();
    r.check_every_block();
}

// The first write into a zone waits for a save of the record, here on a slow disk of another volume. The move is just
// then at the last chunk before that zone.
TEST(InterruptedMove, WaitsForAWriteThatHasYetToReachTheOldLayout)
{
    moving_rig r(1, 4);
    volume_ledger &volume = r.add_volume({.drives = {0, 1}}, moving_rig::DATA_BLOCKS);
    host::create_volume({.drives = {3}});
    r.slow_disks_down(20 * NS_PER_MS);

    constexpr u64 CHUNK = 2304, LAST_WITH_DATA = 6 * CHUNK;
    std::atomic<bool> reached{false};
    r.disk(0).on_command([&](const machine::ata_command &command) {
        if (command.is_read() && command.touches(LAST_WITH_DATA / 2))
            reached = true;
        return machine::fault{};
    });
    host::change_volume(0, {.drives = drives{0, 1, 2}});
    while (!reached)
        sleep_ns(NS_PER_MS);
    r.disk(3).answer_late(1000 * NS_PER_MS);
    volume.write(moving_rig::DATA_BLOCKS + 100, 1);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    r.check_every_block();
}

TEST(InterruptedMove, LosesAMemberAndRebuildsItAfterwards)
{
    const struct {
        host::raid_level from;
        drives before;
        host::raid_level to;
        drives after;
        unsigned lost;
        drives spares;
    } cases[] = {
        {raid5, {0, 1, 2}, raid5, {0, 1, 2, 3}, 1, {5}},
        {raid0, {0, 1}, raid5, {0, 1, 2}, 2},
        {raid5, {0, 1, 2, 3}, raid1, {0, 1}, 3},
        {raid1, {0, 1}, raid1, {0, 1, 2, 3}, 0},
    };
    for (u64 seed : seeds(1)) {
        for (const auto &move : cases) {
            SCOPED_TRACE(testing::Message() << "losing " << move.lost);
            moving_rig r(seed);
            r.add_volume({.level = move.from,
                          .drives = move.before,
                          .strip_blocks = 32,
                          .blocks = 12000,
                          .spares = move.spares});
            r.slow_disks_down(10 * NS_PER_MS);
            host::change_volume(0, {.level = move.to, .drives = move.after, .blocks = 12000});
            ASSERT_TRUE(reaches_state(0, VOL_EXPANDING));

            // The shortest of these moves has thirty commands.
            std::atomic<int> commands_left = int(r.pick(20));
            r.on_data_command([&](const machine::ata_command &, unsigned) {
                if (commands_left-- == 0)
                    r.pull(move.lost);
                return machine::fault{};
            });
            r.finish_moves();
            ASSERT_LT(commands_left, 0);
            r.on_data_command({});
            r.check_every_block();

            r.plug(move.lost, r.new_disk());
            ASSERT_TRUE(reaches_state(0, VOL_OK));
            host::fail_drive(move.after[move.lost == move.after[0]]);
            r.check_every_block();
        }
    }
}

TEST(InterruptedMove, ALossBeyondEitherLayoutFailsTheVolumeUnlessNothingWasMoved)
{
    moving_rig r;
    host::create_volume({.drives = {0, 1}});
    EXPECT_TRUE(ok(host::write_blocks(0, 0, random_blocks(16384, 1))));
    r.add_volume({.level = raid1, .drives = {2, 3}, .blocks = 2048});
    r.slow_disks_down(50 * NS_PER_MS);
    host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 4}});
    host::change_volume(1, {.level = raid0, .drives = drives{2, 3, 5}});

    host::fail_drive(5);
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));
    host::fail_drive(1);
    ASSERT_TRUE(reaches_state(0, VOL_FAILED));
    ASSERT_TRUE(reaches_state(1, VOL_OK));
    r.reload();
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
    EXPECT_EQ(host::sense_unit_status(0).expand_failure, unit_status_reply::EXPAND_FAILED | 3);
    EXPECT_EQ(host::find_volume(1)->members, (drives{2, 3}));
    r.check_every_block();
}

// A rebuild keeps the move waiting, with the cache on and dirty. The second time, the start doesn't find the drive.
TEST(InterruptedMove, ANewDriveThatIsLostBeforeItsTurnCostsNoWrite)
{
    for (const bool at_a_start : {false, true}) {
        moving_rig r;
        r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 4099});
        host::create_volume({.level = raid1, .drives = {3, 4}});
        EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(16384, 1))));
        host::set_cache();
        r.pull(4);
        r.new_disk().answer_late(300 * NS_PER_MS);
        ASSERT_TRUE(reaches_state(1, VOL_DEGRADED));
        r.plug(4, r.disk(6));
        ASSERT_TRUE(reaches_state(1, VOL_REBUILDING));

        host::change_volume(0, {.level = raid0, .drives = drives{0, 1, 2}});
        r.ledgers().front().write(3000, 1099);
        ASSERT_EQ(host::find_volume(0)->state, VOL_NEEDS_EXPAND);
        if (at_a_start)
            r.cut_power();
        r.pull(2);
        if (at_a_start)
            r.boot();

        r.keep_busy_while([] { return host::find_volume(0)->level != raid1; });
        r.reload();
        EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
        r.check_every_block();
    }
}

// The new drive's first commands belong to the start of the move: the setting of its cache, and the record that tells
// of the move.
TEST(InterruptedMove, ANewDriveThatDiesAsTheMoveStartsCostsNothing)
{
    for (int moment : {2, 4, 6}) {
        SCOPED_TRACE(moment);
        moving_rig r(moment, 3);
        r.add_volume({.drives = {0, 1}, .blocks = 4096});
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 4096});

        pull_at_command(r, 2, moment);
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_EQ(r.server().device(2), nullptr);
        r.check_every_block();
    }
}

// The old space is promised to another volume, so the one that moves can't stay there.
TEST(InterruptedMove, ANewDriveThatDiesAsTheMoveOutOfPromisedSpaceStartsIsWaitedFor)
{
    for (int moment : {2, 4, 6}) {
        SCOPED_TRACE(moment);
        moving_rig r(moment, 3);
        r.add_volume({.drives = {0, 1}, .blocks = 12288});
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 12288});
        const unsigned next = host::create_volume({.drives = {0, 1}, .blocks = 2048, .offset = 4608});

        pull_at_command(r, 2, moment);
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        msleep(60'000);
        EXPECT_EQ(r.server().device(2), nullptr);
        EXPECT_EQ(host::find_volume(0)->state, VOL_NEEDS_EXPAND);
        r.check_every_block();

        r.disk(2).on_command({});
        r.plug(2, r.disk(2));
        msleep(60'000);
        host::accept_media(0);
        EXPECT_TRUE(reaches_state(next, VOL_OK));
        EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
        r.check_every_block();
    }
}

// For a volume that is down the command would make a new one in its place. It waits for the host's other requests, here
// for a write to a slow disk. The first write into a zone waits for a save.
TEST(InterruptedMove, ADiskThatIsLostAsTheHostAsksForTheMoveCostsNoData)
{
    for (const bool only_the_command_waits : {false, true}) {
        SCOPED_TRACE(only_the_command_waits);
        moving_rig r(1, 4);
        r.add_volume({.drives = {0, 1}, .blocks = 4096});
        host::create_volume({.drives = {3}});
        const auto write_to_slow_disk = [] { EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(1, 1)))); };
        if (only_the_command_waits)
            write_to_slow_disk();
        r.disk(3).answer_late(1000 * NS_PER_MS);
        const thread write("write", write_to_slow_disk);
        const thread loss("loss", [&r] {
            msleep(500);
            r.pull(1);
        });
        msleep(100);
        EXPECT_THROW(host::change_volume(0, {.drives = drives{0, 2}}), host::management_error);
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);

        r.cut_power();
        r.plug(1, r.disk(1));
        r.boot();
        if (host::find_volume(0)->state == VOL_FAILED)  // or the cut came before the other disk had heard of the loss
            host::accept_media(0);
        r.check_every_block();
    }
}

TEST(InterruptedMove, AFirstChunkThatCannotBeReadLeavesTheVolumeWhereItIs)
{
    moving_rig r(1, 3);
    volume_ledger &volume = r.add_volume({.drives = {0, 1}, .strip_blocks = 2048, .blocks = 8192});
    for (u64 block = 100; block < 118; block += 2)
        r.disk(0).damage(block);
    host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 8192});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    for (int start = 0; start < 2; start++, r.reload()) {
        EXPECT_EQ(host::find_volume(0)->members, (drives{0, 1}));
        EXPECT_EQ(sense_of_reading(100), MEDIUM_ERROR);
        volume.read(120, volume.volume.blocks - 120);
    }
}

// With physical sectors of 4,096 bytes each takes eight blocks with it. The last one is on the new disk, and refuses
// its data.
TEST(InterruptedMove, BadSectorsCostTheirBlocksAndNotTheVolume)
{
    moving_rig r(1, 3);
    volume_ledger &volume = r.add_volume({.drives = {0, 1}, .strip_blocks = 256, .blocks = 8192});
    r.disk(0).damage(2048, 8);
    r.disk(0).damage(2064, 8);
    r.disk(2).on_command([](const machine::ata_command &command) {
        const bool refused = (command.is_read() || command.is_write()) && command.touches(1024);
        return machine::fault{refused ? machine::fault::unreadable : machine::fault::none};
    });
    host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 8192});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    r.disk(2).on_command({});

    constexpr u64 UNREADABLE = 4096, REFUSED = 3584;
    for (u64 block : {REFUSED, UNREADABLE, UNREADABLE + 7, UNREADABLE + 16, UNREADABLE + 23})
        EXPECT_EQ(sense_of_reading(block), MEDIUM_ERROR) << block;
    volume.write(REFUSED, 1);
    volume.write(UNREADABLE, 8);
    volume.write(UNREADABLE + 16, 8);
    r.check_every_block();
}

TEST(InterruptedMove, AnUnreadableBlockStaysUnreadableAlsoAfterACut)
{
    for (const auto &[level, members] : {std::pair{raid0, drives{0, 1}}, {raid1, {0, 1}}, {raid5, {0, 1, 2}}}) {
        SCOPED_TRACE(level_name(level));
        moving_rig r(1, 4);
        volume_ledger &volume = r.add_volume({.drives = {0}, .blocks = 8192});
        r.reload();
        for (u64 block : {5, 700, 5000})
            r.disk(0).damage(block);
        EXPECT_EQ(sense_of_reading(5), MEDIUM_ERROR);

        cut_in_a_write_of_the_move(r, {.level = level, .drives = members}, 1);
        r.boot();
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        for (u64 block : {5, 700, 5000}) {
            EXPECT_EQ(sense_of_reading(block), MEDIUM_ERROR) << block;
            volume.write(block, 1);
        }
        r.check_every_block();
    }
}

// The last chunk of this move is written where no block of it comes from, and the first right over itself.
TEST(InterruptedMove, AnUnreadableWordInTheModuleCostsAtMostItsBlock)
{
    constexpr u64 BUFFER = 8 * MiB, LOST = 300;
    const struct {
        const char *name;
        u64 offset;
        int in_write;
        bool costs_block;
        bool cut_again;  // when the memory has been mended, and the move hasn't gone on yet
    } cases[] = {{"in the first chunk", BUFFER + LOST * machine::SECTOR_BYTES + 9, 1, true},
                 {"in the last chunk", BUFFER + LOST * machine::SECTOR_BYTES + 9, 12, false},
                 {"in the last chunk, twice", BUFFER + LOST * machine::SECTOR_BYTES + 9, 12, false, true},
                 {"in a checkpoint", offsetof(cache_configuration_area, expansion_progress[0]) + 9, 5, false},
                 {"in the status of a line", sizeof(cache_configuration_area) + 99, 5, false},
                 {"behind the chunk", BUFFER + 64 * MiB, 5, false}};
    for (const auto &it : cases) {
        SCOPED_TRACE(it.name);
        moving_rig r(1, 4);
        volume_ledger &volume = r.add_volume({.drives = {0, 1}, .blocks = 8192});
        cut_in_a_write_of_the_move(r, {.drives = drives{0, 1, 2}}, it.in_write);
        r.restart(false);
        r.server().module()->destroy(it.offset);
        if (it.cut_again) {
            r.disk(0).on_command(
                [&r](const machine::ata_command &) { return machine::fault{.after = [&r] { r.cut_power(); }}; });
            ASSERT_TRUE(r.run_until_power_cut([&r] { r.load(); }));
            r.disk(0).on_command({});
            r.restart(false);
        }
        r.load();
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        if (it.costs_block) {
            EXPECT_EQ(sense_of_reading(LOST), MEDIUM_ERROR);
            volume.write(LOST, 1);
        }
        r.check_every_block();
        r.boot();
        r.check_every_block();
    }
}

TEST(InterruptedMove, NeedsOneGoodCopyOfItsProgress)
{
    constexpr size_t FIRST = offsetof(cache_configuration_area, expansion_progress[0]) + 9;
    constexpr size_t SECOND = offsetof(cache_configuration_area, expansion_progress[1]) + 9;
    for (const std::vector<size_t> &spoiled : {std::vector{FIRST}, {SECOND}, {FIRST, SECOND}}) {
        moving_rig r(1, 4);
        r.add_volume({.drives = {0, 1}, .blocks = 8192});
        cut_in_a_write_of_the_move(r, {.drives = drives{0, 1, 2}}, 5);
        r.restart(false);
        for (size_t offset : spoiled)
            r.server().module()->memory()[offset] ^= 1;
        r.load();

        if (spoiled.size() == 1) {
            r.finish_moves();
            r.check_every_block();
            continue;
        }
        for (int start = 0; start < 2; start++, r.restart()) {
            EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
            EXPECT_EQ(host::sense_unit_status(0).expand_failure, unit_status_reply::EXPAND_FAILED | 2);
        }
    }
}

TEST(InterruptedMove, OutlastsStartsWithoutItsModuleInWhichAnotherVolumeIsWritten)
{
    const machine_choice home{.cache_module = {{.bytes = LENDING_MODULE_BYTES}}};
    const machine_choice with_another_module{.nvram = 1, .cache_module = home.cache_module};
    travelling_disks disks(0, moving_rig::DATA_BLOCKS);
    disks.start("abcd", home);
    filled_volume moving({.drives = {0, 1}, .blocks = 16384});
    filled_volume other({.drives = {3}});
    for (char name : {'a', 'b', 'c'})
        disks[name].answer_late(10 * NS_PER_MS);
    host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2}, .blocks = 16384});
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));

    disks.start("abcd", OTHER_NVRAM);
    other.refill(2);
    disks->pull(1);
    ASSERT_TRUE(eventually([] { return !host::identify_drive(1); }));
    disks->plug(1, disks['b']);
    ASSERT_TRUE(eventually([] { return host::identify_drive(1).has_value(); }));
    msleep(60'000);
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
    EXPECT_EQ(host::sense_unit_status(0).expand_failure, unit_status_reply::EXPAND_FAILED | 1);
    EXPECT_FALSE(host::write_blocks(0, 0, random_blocks(1, 1)));
    ASSERT_TRUE(ok(renumber({{0, 5}, {5, 0}})));
    moving.unit = 5;

    disks.start("abcd", with_another_module);
    EXPECT_EQ(host::find_volume(5)->state, VOL_FAILED);
    EXPECT_EQ(host::sense_unit_status(5).expand_failure, unit_status_reply::EXPAND_FAILED | 2);

    disks.start("abcd", home);
    EXPECT_TRUE(reaches_state(5, VOL_OK));
    EXPECT_TRUE(moving.is_whole());
    EXPECT_TRUE(other.is_whole());
}

static_assert(offsetof(machine::progress_of_move, is_running) == offsetof(expand_progress, running) &&
              offsetof(machine::progress_of_move, chunk_is_in_buffer) == offsetof(expand_progress, chunk_phase) &&
              offsetof(machine::progress_of_move, chunk_blocks) == offsetof(expand_progress, chunk_size) &&
              offsetof(machine::progress_of_move, buffer) == offsetof(expand_progress, buffer));

// A mirror goes to RAID 0 on the same drives and back, while the host writes to it. So a chunk that was written again
// after the host would show, and so would one whose source was overwritten too early.
TEST(InterruptedMove, OutlastsCrashesOfTheRealHost)
{
    const machine_choice home{.cache_module = {{.bytes = LENDING_MODULE_BYTES}}};
    for (u64 seed : seeds(3)) {
        std::mt19937_64 dice(seed);
        travelling_disks disks(seed, moving_rig::DATA_BLOCKS);
        disks.start("ab", home);
        host::create_volume({.level = raid1, .drives = {0, 1}, .blocks = 12000});
        host::set_cache({.uncached_units = 1});  // posted writes would be lost, if they came before or after a move
        volume_ledger volume(*host::find_volume(0), 1);
        volume.write(0, 12000);

        for (unsigned crashes_in_moves = 0; crashes_in_moves < 12 && !HasFailure();) {
            std::atomic<int> writes_left = int(dice() % 80);
            for (char name : {'a', 'b'})
                disks[name].on_command([&](const machine::ata_command &command) {
                    const bool now = command.is_write() && writes_left-- == 0;
                    return now ? machine::fault{.after = [&] { disks->cut_power(); }} : machine::fault{};
                });
            const bool cut = disks->run_until_power_cut([&] {
                const host::volume_info now = *host::find_volume(0);
                if (!is_being_transformed(0))
                    host::change_volume(0, {.level = now.level == raid1 ? raid0 : raid1, .blocks = now.blocks + 1});
                while (is_being_transformed(0))
                    volume.write(dice() % 11000, 1 + dice() % 16);
            });
            for (char name : {'a', 'b'})
                disks[name].on_command({});
            if (!cut)
                continue;

            disks.crash_host(home);
            disks.start("ab", home);
            volume.note_power_cut({});
            volume.describe(*host::find_volume(0));
            volume.write_cut_blocks_again();
            volume.read(0, 12000);
            crashes_in_moves += is_being_transformed(0);
        }
    }
}

// Somebody has put a copy of the module's memory back.
TEST(InterruptedMove, DoesNotGoOnFromAnEarlierMoment)
{
    moving_rig r(1, 4);
    r.add_volume({.drives = {0, 1}, .blocks = 8192});
    cut_in_a_write_of_the_move(r, {.drives = drives{0, 1, 2}}, 3);
    r.restart(false);
    const std::span memory = r.server().module()->memory();
    const bytes earlier(memory.begin(), memory.end());

    cut_in_a_write_of_the_move(r, 5, [&r] { r.load(); });
    r.restart(false);
    std::ranges::copy(earlier, r.server().module()->memory().begin());
    r.load();
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
    EXPECT_EQ(host::sense_unit_status(0).expand_failure, unit_status_reply::EXPAND_FAILED | 2);
}

TEST(InterruptedMove, DeletingTheVolumeLetsTheNextOneGo)
{
    moving_rig r;
    host::create_volume({.drives = {0}});
    EXPECT_TRUE(ok(host::write_blocks(0, 0, random_blocks(16384, 1))));
    r.add_volume({.drives = {2}, .blocks = 4096});
    r.slow_disks_down(50 * NS_PER_MS);
    host::change_volume(0, {.drives = drives{0, 1}});
    host::change_volume(1, {.drives = drives{2, 3}});
    ASSERT_TRUE(reaches_state(0, VOL_EXPANDING));

    host::delete_volume(0);
    r.finish_moves();
    r.check_every_block();
    EXPECT_TRUE(eventually([&] { return !r.server().module()->backup().armed(); })) << "the memory is given back";
}

}  // namespace
}  // namespace tarvo::test
