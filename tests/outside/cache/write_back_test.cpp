// Posted writes while the power stays on: they are answered at once, reach the disks whole, and are never given up
// in silence.
#include <regex>

#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/console_calls.h"
#include "tests/support/driver_calls.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

constexpr u64 MODULE_BLOCKS = 8 * MiB / BLOCK_BYTES;

double seconds_of(const std::function<void()> &work)
{
    const u64 start = clock_ns();
    work();
    return double(clock_ns() - start) / NS_PER_SECOND;
}

// New data that the disks don't have yet.
void post(filled_volume &volume, u64 seed)
{
    volume.data = random_blocks(volume.data.size() / BLOCK_BYTES, seed);
    ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, volume.data)));
    ASSERT_NE(host::dirty_cache_lines(), 0u);
}

using WriteBack = testing::TestWithParam<volume_shape>;
INSTANTIATE_TEST_SUITE_P(Levels, WriteBack, testing::ValuesIn(EVERY_SHAPE), testing::PrintToStringParamName());

TEST_P(WriteBack, WritesAreAnsweredBeforeTheDisksHaveThemAndEndUpWholeHoweverTheyAreRewritten)
{
    const volume_shape &shape = GetParam();
    rig r({.disks = shape.drives, .data_blocks = 2048, .seed = seeds(1)[0], .server = SMALL_MODULE, .traits = {}});
    volume_model model(r, shape.request(1536, 16));
    host::set_cache();

    // The first write to a part of the volume has the record saved, which the second need not wait for.
    model.write(100, 40);
    msleep(2000);
    for (unsigned disk = 0; disk < shape.drives; disk++)
        r.disk(disk).answer_late(50 * NS_PER_MS);
    EXPECT_LT(seconds_of([&] { model.write(100, 40); }), 0.01);
    for (unsigned disk = 0; disk < shape.drives; disk++)
        r.disk(disk).answer_late(200 * NS_PER_US);

    // A stream is left alone for a while, in case it goes on.
    for (u64 block = 200; block < 600; block += 2)
        model.write(block, 2);
    msleep(2000);
    EXPECT_TRUE(model.disks_agree());

    const host::cache_request tunings[] = {
        {},
        {.cache_cfg_flags = CACHE_CFG_NO_DIRECT_PARITY_WRITES.bits,
         .more_cache_cfg_flags =
             (FLUSH_AVOID_LOCKED_STRIPES | FLUSH_STOP_BEFORE_FRAGMENTS | FLUSH_SWEEP_BY_LINES).bits},
        {.cache_cfg_flags = (CACHE_CFG_DIRECT_PARITY_WRITES | CACHE_CFG_POST_ONLY_STREAMS).bits,
         .more_cache_cfg_flags = (FLUSH_NO_READS | FLUSH_NO_WIDENING | FLUSH_IN_ARRIVAL_ORDER).bits},
    };
    for (u64 seed = 1; const host::cache_request &tuning : tunings) {
        host::set_cache(tuning);
        model.run({.seed = seed++, .commands = 120, .longest = 60, .write_percent = 70});
        host::flush_cache(true);
        ASSERT_TRUE(model.disks_agree()) << "tuning " << seed - 2;
    }
    EXPECT_TRUE(cache_is_consistent(r));
}

TEST_P(WriteBack, FragmentsAndWholeLinesThatOnlyTheModuleHadAreOnTheDisksAfterAPowerCut)
{
    rig r({.disks = GetParam().drives, .data_blocks = 4608, .server = SMALL_MODULE, .traits = {}});
    volume_model model(r, GetParam().request(4608, 32));
    host::set_cache(HOLDING_DIRTY_LINES);
    const disk_traffic traffic(r, GetParam().drives);

    // No two neighbours lie side by side in the memory, so their flushes have the longest lists.
    for (u64 line = 144; line-- > 24;)
        model.write(line * host::CACHE_LINE_BLOCKS, host::CACHE_LINE_BLOCKS);
    model.run({.commands = 40, .longest = 12, .write_percent = 100});
    ASSERT_EQ(traffic.writes.commands, 0u);
    for (const char *line : {"hal batt 0", "hal fbwc erase"})
        EXPECT_TRUE(answers(r, line, "may hold data that no drive has yet"));

    r.restart();
    host::flush_cache(true);
    EXPECT_TRUE(model.disks_agree());
}

TEST(WriteBackLimits, WithAllLinesDirtyWritesWaitAndABusyVolumeStarvesNoOther)
{
    rig r({.disks = 5, .data_blocks = 16384, .server = SMALL_MODULE, .traits = {}});
    volume_model busy(r, {.level = raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 64, .alter = never_scan});
    filled_volume quiet({.drives = {4}, .blocks = 2048});
    host::set_cache();

    // The first write to each part of a volume waits for the record, and that isn't what is measured.
    busy.run({.commands = 100, .longest = 64, .write_percent = 100});
    for (unsigned disk = 0; disk < 4; disk++)
        r.disk(disk).answer_late(10 * NS_PER_MS);

    std::atomic<bool> done{false};
    const u64 start = clock_ns();
    double longest_wait = 0;
    {
        const thread flood("flood", [&] {
            busy.run({.commands = 700, .threads = 2, .depth = 30, .longest = 64, .write_percent = 100});
            done = true;
        });
        for (u64 seed = 0; !done; seed++, msleep(300)) {
            quiet.data = random_blocks(2048, seed);
            longest_wait = std::max(
                longest_wait, seconds_of([&] { EXPECT_TRUE(ok(host::write_blocks(quiet.unit, 0, quiet.data))); }));
        }
    }
    EXPECT_LT(longest_wait, double(clock_ns() - start) / NS_PER_SECOND / 5);

    const std::string shown = r.console("show cache");
    EXPECT_TRUE(std::regex_search(shown, std::regex(R"(retry_wait_total *\[ *3\])")))
        << "no write ever waited for lines\n"
        << shown;
    host::flush_cache(true);
    EXPECT_TRUE(busy.disks_agree());
    EXPECT_TRUE(quiet.is_whole());
}

TEST(WriteBackLimits, SmallSequentialWritesReachRaid5AsFullStripes)
{
    constexpr u64 BLOCKS = 2 * MODULE_BLOCKS / 768 * 768;
    rig r({.disks = 4, .server = SMALL_MODULE, .traits = {}});
    volume_model model(r, {.level = raid5, .drives = {0, 1, 2, 3}, .blocks = BLOCKS, .alter = never_scan});
    host::set_cache();
    {
        const disk_traffic traffic(r, 4);
        for (u64 block = 0; block < BLOCKS; block += 8)
            model.write(block, 8);
        host::flush_cache();
        EXPECT_LT(traffic.reads.blocks, BLOCKS / 10);
        EXPECT_LT(traffic.writes.blocks, BLOCKS * 4 / 3 * 105 / 100);
    }
    EXPECT_TRUE(model.disks_agree());
}

TEST(WriteBackLimits, AProtectedVolumeRefusesAtOnce)
{
    rig r({.disks = 1, .server = SMALL_MODULE});
    filled_volume volume({.drives = {0}});
    host::set_cache(HOLDING_DIRTY_LINES);
    post(volume, 2);

    config_buffer buffer = host::sense_configuration(volume.unit);
    buffer.surface_analysis_control = SURFACE_WRITES_REFUSED;
    host::set_configuration(volume.unit, buffer);
    EXPECT_EQ(host::scsi(volume.unit, {cdb_10(SCSI_WRITE_10, 0, 1), 0, random_blocks(1, 3)}).sense_code(), 0x072700u);
    EXPECT_EQ(host::dirty_cache_lines(), 0u);
    EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), volume.data));
}

TEST(Draining, WhateverNeedsTheDataOnTheDisksGetsItThereWithoutIdleWaiting)
{
    rig r({.disks = 4, .data_blocks = 1024, .server = SMALL_MODULE});
    filled_volume volume({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    const filled_volume doomed({.drives = {2}});
    const filled_volume bystander({.drives = {3}});
    host::set_cache(HOLDING_DIRTY_LINES);

    const std::pair<const char *, std::function<void()>> commands[] = {
        {"FLUSH_CACHE", [] { host::flush_cache(); }},
        {"VERIFY", [] { EXPECT_TRUE(ok(host::scsi(0, {cdb_10(SCSI_VERIFY_10, 0, 384)}))); }},
        {"a deletion", [&] { host::delete_volume(doomed.unit); }},
        {"renumbering",
         [] {
             EXPECT_TRUE(ok(renumber({{1, 2}, {2, 1}})));
         }},
        {"the unload", [&] { r.unload(); }},
        {"a split", [] { EXPECT_TRUE(ok(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0b01))); }},
    };
    for (u64 seed = 10; const auto &[name, command] : commands) {
        post(volume, seed++);
        EXPECT_LT(seconds_of(command), 2.0) << name;
        for (unsigned disk : {0, 1})
            EXPECT_TRUE(same_blocks(r.disk(disk).peek(0, 384), volume.data)) << name;
        if (name == std::string_view("the unload"))
            r.load();
    }
}

host::outcome write_past_the_cache(unsigned unit, u32 block)
{
    constexpr u8 FORCE_UNIT_ACCESS = 0x08;
    host::command forced{cdb_10(SCSI_WRITE_10, block, 1), 0, random_blocks(1, 3)};
    forced.cdb[1] = FORCE_UNIT_ACCESS;
    return host::scsi(unit, forced);
}

TEST(Draining, EndsHoweverOftenTheHostWritesTheSameBlocksAgain)
{
    constexpr u64 BLOCKS = 2560;  // more than a request through the cache may have
    rig r({.disks = 2, .data_blocks = 4096, .server = SMALL_MODULE});
    const filled_volume volume({.level = raid1, .drives = {0, 1}, .blocks = BLOCKS, .alter = never_scan});
    controller_parameter_buffer parameters = host::sense_parameters();
    parameters.drive_cfg_flags |= DRIVE_CFG_HONOUR_FUA.bits;
    host::set_parameters(parameters);
    host::set_cache();
    for (unsigned disk : {0, 1})
        r.disk(disk).answer_late(5 * NS_PER_MS);

    std::atomic<bool> over{false};
    std::deque<thread> writers;
    for (const u64 block : {5, 6, 40})
        writers.emplace_back("writer", [&, block] {
            for (const bytes data = random_blocks(1, block); !over; sleep_ns(NS_PER_MS))
                EXPECT_TRUE(ok(host::write_blocks(volume.unit, block, data)));
        });

    const auto read = [&](u64 blocks) {
        bytes data(blocks * BLOCK_BYTES);
        EXPECT_TRUE(ok(host::read_blocks(volume.unit, 0, data)));
    };
    const std::pair<const char *, std::function<void()>> commands[] = {
        {"a read", [&] { read(64); }},
        {"a long read", [&] { read(BLOCKS); }},
        {"a forced write", [&] { EXPECT_TRUE(ok(write_past_the_cache(volume.unit, 5))); }},
        {"VERIFY", [&] { EXPECT_TRUE(ok(host::scsi(volume.unit, {cdb_10(SCSI_VERIFY_10, 0, 64)}))); }},
        {"switching the drives' caches", [&] { r.console("set drive_cfg_flags 1"); }},
    };
    for (const auto &[name, command] : commands) {
        const thread tool("tool", [&] { EXPECT_LT(seconds_of(command), 1.0) << name; });
        over = !eventually([&] { return tool.finished(); }, 10) || over;
    }
    over = true;
}

TEST(Draining, OfALateDiskHoldsUpNoOtherVolume)
{
    rig r({.disks = 2, .data_blocks = 4096, .server = SMALL_MODULE});
    filled_volume late({.drives = {0}, .blocks = 2560});
    const filled_volume well({.drives = {1}});
    host::set_cache(HOLDING_DIRTY_LINES);
    post(late, 2);
    r.disk(0).answer_late(3 * NS_PER_SECOND);

    // The read is too long for the cache, so the drives must have all of that first.
    const thread reader("reader", [&] {
        const host::command read{cdb_10(SCSI_READ_10, 0, 2560), late.data.size()};
        EXPECT_TRUE(same_blocks(host::ciss(host::volume_lun(late.unit), read).data, late.data));
    });
    unsigned reads = 0;
    for (; !reader.finished(); reads++, msleep(100))
        EXPECT_LT(seconds_of([&] { EXPECT_TRUE(well.is_whole()); }), 1.0);
    EXPECT_GT(reads, 50u);
}

using DirtyLines = layout_test;
INSTANTIATE_TEST_SUITE_P(Levels, DirtyLines, REDUNDANT_LAYOUTS);

TEST_P(DirtyLines, AMemberThatFailsAndIsRebuiltMeanwhileLosesNothing)
{
    for (const u64 seed : seeds(2)) {
        SCOPED_TRACE(command_to_repeat(seed));
        guarded_volume volume(GetParam(),
                              {.seed = seed, .spares = 1, .blocks_per_drive = 4096, .server = SMALL_MODULE});
        host::set_cache(seed % 2 ? HOLDING_DIRTY_LINES : host::cache_request{});
        volume.start_load();
        volume.run_load(60);
        volume.hurry_load(300);
        volume.pull(volume.pick(volume.shape.drives));
        ASSERT_TRUE(volume.reaches_state_with_spare());
        volume.run_load(30);
        volume.stop_load();

        host::flush_cache(true);
        EXPECT_TRUE(volume.is_redundant());
        EXPECT_TRUE(volume.reads_back());
    }
}

// By firmware that keeps no account of writes.
void note_saves_elsewhere(machine::disk &disk, unsigned saves = 1)
{
    stored_record record(disk);
    record.set(stored_record::SAVE_COUNT, record.get(stored_record::SAVE_COUNT, 4) + saves, 4);
    record.seal();
    record.write_both_copies(disk);
}

// A volume whose only disk has left while the cache held data for it, beside one that is well.
class StuckLines : public testing::Test {
protected:
    StuckLines()
    {
        host::set_cache(HOLDING_DIRTY_LINES);
        post(volume, 2);
        r.pull(0);
        EXPECT_TRUE(reaches_state(volume.unit, VOL_FAILED));
        EXPECT_THROW(host::flush_cache(), host::management_error);
    }

    static bool are_reported() { return host::status_of(host::sense_cache()).has(CACHE_STATUS_LINES_STUCK); }

    void bring_volume_back()
    {
        r.plug(0, r.disk(0));
        ASSERT_TRUE(eventually([] { return host::identify_drive(0).has_value(); }));
        host::accept_media(volume.unit);
        host::flush_cache();
    }

    void write_elsewhere()
    {
        note_saves_elsewhere(r.disk(0));
        volume.data = random_blocks(384, 9);
        r.disk(0).poke(0, volume.data);
    }

    void expect_data_from_elsewhere()
    {
        bring_volume_back();
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), volume.data));
        EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED));
        EXPECT_TRUE(well.is_whole());
    }

    rig r{{.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume volume{{.drives = {0}}};
    filled_volume well{{.drives = {1}}};
};

TEST_F(StuckLines, OutlastAnUnloadAndAPowerCutAndAreWrittenWhenTheVolumeIsBack)
{
    EXPECT_TRUE(are_reported());
    r.reload();
    r.restart();
    EXPECT_LT(seconds_of([&] { well.refill(3); }), 1.0);
    EXPECT_TRUE(eventually(are_reported));
    EXPECT_TRUE(well.is_whole());

    bring_volume_back();
    EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), volume.data));
    EXPECT_FALSE(host::sense_unit_status(volume.unit).cache_data_lost);
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
    EXPECT_FALSE(are_reported());
}

TEST_F(StuckLines, OutlastAChangeOfTheOtherVolumesWhicheverDisksAreThereNext)
{
    const filled_volume newcomer({.drives = {1}, .blocks = 256}, 4);
    EXPECT_TRUE(are_reported());

    r.restart(false);
    r.plug(0, r.disk(0));
    r.pull(1);
    r.load();
    EXPECT_TRUE(volume.is_whole());

    r.restart(false);
    r.plug(1, r.disk(1));
    r.load();
    for (const filled_volume *each : {&std::as_const(volume), &std::as_const(well), &newcomer})
        EXPECT_TRUE(each->is_whole());
}

TEST_F(StuckLines, AreNotWrittenOverWhatTheDiskHasGotElsewhere)
{
    write_elsewhere();
    expect_data_from_elsewhere();
}

TEST_F(StuckLines, AreNotWrittenOverItEitherWhenThePowerHasCutASaveThere)
{
    write_elsewhere();
    const u64 of_save_count = stored_record::SAVE_COUNT / machine::SECTOR_BYTES;
    r.disk(0).damage(r.disk(0).blocks() - RESERVED_BLOCKS + stored_record::FIRST_COPY + of_save_count);
    expect_data_from_elsewhere();
}

TEST_F(StuckLines, OutlastAnotherVolumesDiskThatComesBackFromElsewhereIntoTheirBay)
{
    r.pull(1);
    ASSERT_TRUE(reaches_state(well.unit, VOL_FAILED));
    note_saves_elsewhere(r.disk(1));
    r.plug(0, r.disk(1));
    ASSERT_TRUE(eventually([] { return host::identify_drive(0).has_value(); }));
    msleep(5000);

    r.restart(false);
    r.pull(0);
    r.plug(0, r.disk(0));
    r.plug(1, r.disk(1));
    r.load();
    EXPECT_TRUE(volume.is_whole());
}

TEST_F(StuckLines, AreNotDroppedWhereTheirDiskWouldNotHearOfIt)
{
    EXPECT_THROW(host::set_cache(), host::management_error);
    r.restart(false);
    r.plug(0, r.disk(0));
    r.pull(1);
    r.load();
    EXPECT_TRUE(volume.is_whole());
}

// The lines were given up with their volume, but the disk that is away never hears of that.
TEST_F(StuckLines, AreReportedAsLostIfTheirDeletedVolumeComesBack)
{
    host::delete_volume(volume.unit);
    r.restart(false);
    r.plug(0, r.disk(0));
    r.load();
    ASSERT_EQ(host::list_volumes().size(), 2u);
    EXPECT_EQ(host::find_volume(volume.unit)->state, VOL_FAILED);
    EXPECT_TRUE(host::sense_unit_status(volume.unit).cache_data_lost);
    EXPECT_TRUE(well.is_whole());
}

TEST_F(StuckLines, KeepTheConsoleFromTheDisksButNotTheOtherVolumesFromTheCache)
{
    ASSERT_TRUE(host::is_on(host::sense_cache()));
    EXPECT_TRUE(answers(r, "bmic read unit=1 count=1", "FAILED"));
    msleep(60000);
    EXPECT_TRUE(host::is_on(host::sense_cache()));
}

TEST(StuckLinesOfAMirror, WaitForTheHalfThatTheyBelongToAndAreNotWrittenToOneFromElsewhere)
{
    for (const bool accepted : {false, true}) {
        SCOPED_TRACE(accepted);
        rig r({.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE});
        filled_volume mirror({.level = raid1, .drives = {0, 1}});
        host::set_cache(HOLDING_DIRTY_LINES);
        r.pull(0);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
        post(mirror, 2);
        r.pull(1);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_FAILED));
        EXPECT_THROW(host::flush_cache(), host::management_error);

        note_saves_elsewhere(r.disk(0), 20);
        r.plug(0, r.disk(0));
        ASSERT_TRUE(eventually([&] { return host::sense_unit_status(mirror.unit).media_exchanged != 0; }));
        if (accepted) {
            mirror.data = r.disk(0).peek(0, 384);
            host::accept_media(mirror.unit);
            host::flush_cache();
        } else {
            r.restart(false);
            r.pull(0);
            r.plug(1, r.disk(1));
            r.load();
        }
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
    }
}

// Of what was written after that half had left, the disks had got a part, and the module has the rest.
TEST(StuckLinesOfAMirror, AreNotMixedIntoTheOlderHalfThatTheHostAccepts)
{
    for (const std::string_view restart : {"never", "before that half is back", "after that"}) {
        SCOPED_TRACE(restart);
        rig r({.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE});
        const filled_volume mirror({.level = raid1, .drives = {0, 1}});
        host::set_cache(HOLDING_DIRTY_LINES);
        r.pull(0);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
        ASSERT_TRUE(ok(host::write_blocks(mirror.unit, 200, random_blocks(20, 3))));
        host::flush_cache();
        ASSERT_TRUE(ok(host::write_blocks(mirror.unit, 100, random_blocks(20, 2))));

        if (restart == "before that half is back") {
            r.restart(false);
            r.pull(1);
            r.plug(0, r.disk(0));
            r.load();
        } else {
            r.pull(1);
            ASSERT_TRUE(reaches_state(mirror.unit, VOL_FAILED));
            r.plug(0, r.disk(0));
        }
        const auto can_be_forced = [&] { return host::sense_unit_status(mirror.unit).media_exchanged != 0; };
        ASSERT_TRUE(eventually(can_be_forced));
        if (restart == "after that") {
            r.restart();
            ASSERT_TRUE(eventually(can_be_forced));
        }
        host::accept_media(mirror.unit);
        host::flush_cache();
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
        EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED));
    }
}

// One save has told the disks that the first half has left, and the next is under way when the other leaves.
TEST(StuckLinesOfAMirror, GoWithTheHalfThatLeftLastThoughItLeavesDuringASave)
{
    rig r{{.disks = 3, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const filled_volume slow({.drives = {2}});
    host::set_cache(HOLDING_DIRTY_LINES);
    unsigned copies_saved = 0;
    r.disk(2).on_command([&](const machine::ata_command &command) {
        const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
        if (saves && ++copies_saved == 3)
            r.pull(0);
        return machine::fault{.delay_ns = saves ? 2 * NS_PER_SECOND : 0};
    });
    r.pull(1);
    msleep(1000);
    thread label("label", [&] {
        std::ignore = host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}), {});
    });
    post(mirror, 2);
    label.join();
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_FAILED));
    r.disk(2).on_command({});

    r.plug(0, r.disk(0));
    msleep(20'000);
    r.unload();
    r.plug(1, r.disk(1));
    r.load();
    host::accept_media(mirror.unit);
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
}

// The cache stays off after a loss of power until the restored lines are written. So the host's repair passes it by.
TEST(StuckLinesOverABadSector, AreWrittenWithTheWriteThatMendsIt)
{
    rig r({.disks = 1, .data_blocks = 1024, .server = SMALL_MODULE, .traits = {.physical_sector_exponent = 3}});
    filled_volume volume({.drives = {0}});
    host::set_cache(HOLDING_DIRTY_LINES);
    refuse_writes_of_part(r.disk(0), host::find_volume(volume.unit)->offset + 8);
    const auto write = [&](u64 block, u32 count) {
        const bytes written = random_blocks(count, block + 2);
        std::ranges::copy(written, &volume.data[block * BLOCK_BYTES]);
        return host::write_blocks(volume.unit, block, written);
    };
    ASSERT_TRUE(ok(write(0, 10)));
    r.restart();
    ASSERT_FALSE(host::is_on(host::sense_cache()));

    EXPECT_TRUE(ok(write(8, 8)));
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
}

// Under the option that never fails a drive, the volume is still served when its flush has failed.
TEST(StuckLinesOfAServedVolume, GetOneMoreTryForARequestThatHasWaitedForTheirFlush)
{
    rig r({.disks = 1, .data_blocks = 1024, .server = SMALL_MODULE});
    filled_volume volume({.drives = {0}});
    host::set_cache(HOLDING_DIRTY_LINES);
    r.console("set diags_options 0x100");
    for (const bool for_good : {false, true}) {
        SCOPED_TRACE(for_good);
        const bytes written = random_blocks(1, 2 + for_good);
        ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, written)));
        std::ranges::copy(written, volume.data.begin());

        r.clear_log();
        r.disk(0).on_command([&](const machine::ata_command &command) {
            const bool refused =
                command.is_write() && command.lba < 1024 && (for_good || !r.logged("flush request failed"));
            return machine::fault{.kind = refused ? machine::fault::abort : machine::fault::none};
        });
        EXPECT_EQ(volume_holds(volume.unit, 0, blocks_of(volume.data, 0, 16)), !for_good);
        EXPECT_TRUE(r.logged("flush request failed"));
    }
    r.disk(0).on_command(nullptr);
    EXPECT_TRUE(volume.is_whole());
}

// What is written to the missing member has no parity until the other member's block is readable again.
TEST(DirtyBlocksOfADegradedVolume, AreWrittenThoughTheFirstMustWaitForTheSecond)
{
    for (const unsigned apart : {1, 2}) {
        SCOPED_TRACE(apart == 1 ? "in one cache line" : "in two");
        rig r({.disks = 4, .data_blocks = 1024, .server = SMALL_MODULE});
        filled_volume volume({.level = raid5, .drives = {0, 1, 2, 3}});
        host::set_cache(HOLDING_DIRTY_LINES);
        r.pull(0);
        ASSERT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));
        r.disk(apart).damage(host::find_volume(volume.unit)->offset + 3);

        for (const u64 block : {3u, 3 + apart * 16}) {
            const bytes written = random_blocks(1, block);
            ASSERT_TRUE(ok(host::write_blocks(volume.unit, block, written)));
            std::ranges::copy(written, &volume.data[block * BLOCK_BYTES]);
        }
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
        host::set_cache();
        EXPECT_EQ(host::dirty_cache_lines(), 0u);
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }
}

TEST(StuckLinesOfAStripedVolume, WhenTheyHaveToBeDroppedTheVolumeSaysSo)
{
    rig r{{.disks = 3, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume volume({.drives = {0, 1}});
    const filled_volume well({.drives = {2}});
    host::set_cache(HOLDING_DIRTY_LINES);
    post(volume, 2);
    r.pull(0);
    ASSERT_TRUE(reaches_state(volume.unit, VOL_FAILED));

    host::set_cache();
    EXPECT_EQ(host::dirty_cache_lines(), 0u);
    EXPECT_THROW(host::accept_media(volume.unit), host::management_error) << "a disk is missing";
    r.plug(0, r.disk(0));
    r.restart();
    EXPECT_EQ(host::find_volume(volume.unit)->state, VOL_FAILED);
    EXPECT_TRUE(host::sense_unit_status(volume.unit).cache_data_lost);
    EXPECT_FALSE(host::sense_unit_status(well.unit).cache_data_lost);
}

// The last disk is pulled as it gets the record that would tell of the loss. Without it no disk would know.
TEST(StuckLinesOfAStripedVolume, AreNotDroppedWhenTheLastDiskLeavesBeforeItHearsOfThat)
{
    rig r{{.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume volume({.drives = {0, 1}});
    host::set_cache(HOLDING_DIRTY_LINES);
    post(volume, 2);
    r.pull(0);
    ASSERT_TRUE(reaches_state(volume.unit, VOL_FAILED));
    msleep(1000);  // that is saved too

    r.disk(1).on_command([&](const machine::ata_command &command) {
        if (!command.is_write())
            return machine::fault{};
        r.pull(1);
        return machine::fault{.kind = machine::fault::lost, .only_blocks = 0};
    });
    EXPECT_THROW(host::set_cache(), host::management_error);
    r.disk(1).on_command({});
    for (const unsigned bay : {0, 1})
        r.plug(bay, r.disk(bay));
    r.restart();
    EXPECT_FALSE(host::sense_unit_status(volume.unit).cache_data_lost);
    host::accept_media(volume.unit);
    EXPECT_TRUE(volume.is_whole());
}

TEST(StuckLinesOfAStripedVolume, OutlastACommandThatIsRefused)
{
    struct refusal {
        const char *reason;
        std::vector<unsigned> bays;
        host::cache_request request;
    };
    for (const refusal &it : {refusal{"another volume's disk would not hear of its loss", {0, 2}, {}},
                              refusal{"no volume would be cached", {0}, {.uncached_units = ~u64{0}}}}) {
        SCOPED_TRACE(it.reason);
        rig r{{.disks = 3, .data_blocks = 1024, .server = SMALL_MODULE}};
        filled_volume striped({.drives = {0, 1}}), single({.drives = {2}});
        host::set_cache(HOLDING_DIRTY_LINES);
        post(striped, 2);
        post(single, 3);
        for (const unsigned bay : it.bays)
            r.pull(bay);
        ASSERT_TRUE(reaches_state(striped.unit, VOL_FAILED));
        ASSERT_TRUE(it.bays.size() == 1 || reaches_state(single.unit, VOL_FAILED));
        msleep(1000);  // that is saved too

        EXPECT_THROW(host::set_cache(it.request), host::management_error);
        for (const unsigned bay : it.bays)
            r.plug(bay, r.disk(bay));
        r.restart();
        host::accept_media(striped.unit);
        EXPECT_TRUE(striped.is_whole());
        EXPECT_TRUE(single.is_whole());
    }
}

}  // namespace
}  // namespace tarvo::test
