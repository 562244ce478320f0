// Posted writes and a loss of power: all of them come back, and none is ever written where it doesn't belong.
#include <csignal>
#include <sys/mman.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "firmware/protocol/cache_areas.h"
#include "firmware/records/volumes/ris.h"
#include "host/repair.h"
#include "tests/support/backed_volume.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/driver_calls.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/parity_scan.h"
#include "tests/support/travelling_disks.h"

// Of the real host's disk, which may take long for each.
static std::atomic<unsigned> syncs;

extern "C" int fdatasync(int file)
{
    syncs++;
    return static_cast<int>(syscall(SYS_fdatasync, file));
}

namespace tarvo::test {
namespace {

using enum host::raid_level;

constexpr u8 HOT_PLUG_TOO = 1;  // to BKGND_DISABLE

// Cuts the power in the middle of the disks' write with this number, of which only a part arrives.
void cut_at_write(guarded_volume &volume, u64 number)
{
    const auto seen = std::make_shared<std::atomic<u64>>(0);
    for (unsigned disk = 0; disk < volume.shape.drives; disk++)
        volume.on_data_command(volume.disk(disk), [=, &volume](const machine::ata_command &command, unsigned) {
            if (!command.is_write() || (*seen)++ != number)
                return machine::fault{};
            return machine::fault{.only_blocks = command.blocks() / 2, .after = [&volume] { volume.cut_power(); }};
        });
}

void forget_hooks(guarded_volume &volume)
{
    for (unsigned disk = 0; disk < volume.shape.drives; disk++)
        volume.disk(disk).on_command(nullptr);
}

void post_here_and_there(guarded_volume &volume)
{
    for (int i = 0; i < 40; i++)
        ASSERT_TRUE(volume.write(volume.pick(volume.blocks() - 40), 1 + volume.pick(40)));
}

using PowerCut = layout_test;
constexpr layout DIRECT = {"direct", raid0, 1, 1};
constexpr layout DIRECT_MIRROR = {"directMirror", raid1, 2, 1};
INSTANTIATE_TEST_SUITE_P(Levels, PowerCut,
                         testing::Values(RAID0, RAID1, RAID10, TRIPLE_MIRROR, RAID5, DIRECT, DIRECT_MIRROR),
                         testing::PrintToStringParamName());

void make_direct(config_buffer &buffer)
{
    buffer.data_distribution_mode = DISTRIBUTION_DIRECT;
}

TEST_P(PowerCut, AtAnyMomentAndAgainDuringTheRestoreLosesNoAnsweredWriteAndLeavesNoRowTorn)
{
    const u64 seed = seeds(1)[0];
    const bool is_direct = std::string_view(GetParam().name).starts_with("direct");
    guarded_volume volume(GetParam(),
                          {.seed = seed, .alter = is_direct ? make_direct : nullptr, .server = SMALL_MODULE});
    if (GetParam().has_parity()) {
        ASSERT_TRUE(parity_gets_initialised(0));
        volume.set_surface_delay(0);
    }
    host::set_cache();

    unsigned restores_cut = 0;
    for (int round = 0; round < 4 && !HasFailure(); round++) {
        const bool in_a_flush = round % 2 == 0;
        if (in_a_flush)
            cut_at_write(volume, volume.pick(60));
        ASSERT_TRUE(volume.run_until_power_cut([&] {
            volume.start_load();
            volume.hurry_load(2000);
            sleep_ns(in_a_flush ? 60 * NS_PER_SECOND : volume.pick(10 * NS_PER_MS));
            volume.cut_power();
        }));
        forget_hooks(volume);

        if (round >= 2) {
            volume.restart(false);
            cut_at_write(volume, volume.pick(2));
            restores_cut += volume.run_until_power_cut([&] { volume.load(), msleep(100); });
            forget_hooks(volume);
        }

        // The redundancy is looked at before the host has repeated anything.
        volume.restart();
        const u64 start = clock_ns();
        EXPECT_TRUE(volume.reaches(VOL_OK, 0.1));
        EXPECT_LT(clock_ns() - start, NS_PER_SECOND);
        EXPECT_TRUE(volume.is_redundant()) << "round " << round;

        volume.boot();
        host::flush_cache(true);
        EXPECT_TRUE(volume.reads_back()) << "round " << round;
        host::flush_cache(false);
        ASSERT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
    }
    EXPECT_NE(restores_cut, 0u);
}

// The memory takes the first half of the write. At the first byte of the second, the power goes.
TEST(PowerCutInACopy, OverPostedDataIsMadeGoodByTheNextStart)
{
    static rig *machine;
    rig r({.disks = 1, .data_blocks = 1024, .server = SMALL_MODULE});
    machine = &r;
    const filled_volume volume({.drives = {0}});
    host::set_cache(HOLDING_DIRTY_LINES);
    const bytes posted = random_blocks(2 * PAGE_SIZE / BLOCK_BYTES, 2);
    ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, posted)));
    u8 *line = std::ranges::search(r.server().module()->memory(), posted).data();

    struct sigaction cut = {}, before;
    cut.sa_flags = SA_NODEFER;
    cut.sa_handler = [](int) {
        machine->cut_power();
        sleep_ns(NS_PER_SECOND);  // the kernel is stopped here
    };
    ASSERT_EQ(mprotect(line + PAGE_SIZE, PAGE_SIZE, PROT_READ), 0);
    sigaction(SIGSEGV, &cut, &before);
    const bytes written = random_blocks(2 * PAGE_SIZE / BLOCK_BYTES, 3);
    EXPECT_TRUE(r.run_until_power_cut([&] { std::ignore = host::write_blocks(volume.unit, 0, written); }));
    sigaction(SIGSEGV, &before, nullptr);
    ASSERT_EQ(mprotect(line + PAGE_SIZE, PAGE_SIZE, PROT_READ | PROT_WRITE), 0);

    r.restart();
    EXPECT_TRUE(volume_holds(volume.unit, 0, written));
}

using Restore = layout_test;
INSTANTIATE_TEST_SUITE_P(Levels, Restore, testing::Values(RAID1, RAID5), testing::PrintToStringParamName());

TEST_P(Restore, AMemberThatFailsDuringItLosesNothingEvenAfterAnotherCut)
{
    guarded_volume volume(GetParam(), {.server = SMALL_MODULE});
    host::set_cache(HOLDING_DIRTY_LINES);
    post_here_and_there(volume);
    volume.restart(false);

    volume.on_data_command(volume.disk(1), [&](const machine::ata_command &, unsigned number) {
        if (number == 4)
            volume.pull(1);
        return machine::fault{};
    });
    volume.load();
    ASSERT_TRUE(volume.reaches(VOL_DEGRADED));
    forget_hooks(volume);

    // The member that comes back has missed most of the restore.
    volume.cut_power();
    volume.plug(1, volume.disk(1));
    volume.restart();
    EXPECT_TRUE(volume.reads_back());
    ASSERT_TRUE(volume.reaches(VOL_OK));
    EXPECT_TRUE(volume.is_redundant());
}

// The caches are on by the host's choice, or because the drives refuse to switch them off.
TEST(DrivesCachesOn, WhatSynchronizeCacheOrFuaHasAnsweredOutlivesThePower)
{
    constexpr u8 DISABLE_WRITE_CACHE = 0x82;
    for (const bool by_choice : {true, false}) {
        SCOPED_TRACE(by_choice);
        rig r({.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE, .load = false});
        for (unsigned disk : {0, 1})
            r.disk(disk).on_command([=](const machine::ata_command &command) {
                const bool refused = !by_choice && command.opcode == machine::ata::SET_FEATURES &&
                                     command.features == DISABLE_WRITE_CACHE;
                return machine::fault{.kind = refused ? machine::fault::abort : machine::fault::none};
            });
        r.load();
        filled_volume volume({.drives = {0, 1}});
        host::set_cache();
        if (by_choice)
            turn_drive_caches_on(r, 2);
        ASSERT_TRUE(r.disk(0).write_cache_enabled());
        EXPECT_EQ(caching_page_flags(), PAGE_8_WRITE_CACHE_ENABLED);

        // Given time, the Flush task would move the data into the drives' caches and forget it.
        for (unsigned disk : {0, 1})
            r.disk(disk).answer_late(5 * NS_PER_MS);
        volume.refill(2);
        host::command forced{cdb_10(SCSI_WRITE_10, 0, 20), 0, random_blocks(20, 3)};
        forced.cdb[1] = 0x08;
        ASSERT_TRUE(ok(host::scsi(volume.unit, forced)));
        std::ranges::copy(forced.out, volume.data.begin());
        msleep(3000);

        r.restart();
        EXPECT_TRUE(volume.is_whole());
    }
}

TEST(DrivesCachesOn, SynchronizeCacheSucceedsBesideStuckLinesOfAnotherVolume)
{
    rig r({.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE});
    filled_volume lost({.drives = {0}}), well({.drives = {1}});
    turn_drive_caches_on(r, 2);
    host::set_cache(HOLDING_DIRTY_LINES);
    lost.data = random_blocks(lost.data.size() / BLOCK_BYTES, 2);
    ASSERT_TRUE(ok(host::write_blocks(lost.unit, 0, lost.data)));
    r.pull(0);
    ASSERT_TRUE(reaches_state(lost.unit, VOL_FAILED));
    ASSERT_THROW(host::flush_cache(), host::management_error);

    well.refill(3);
    r.restart();
    EXPECT_TRUE(well.is_whole());
}

enum class come_on { after_a_pause, by_the_console, by_the_host };

TEST(DrivesCachesOn, SynchronizeCacheHasCountedWithThemWhileTheyWereOff)
{
    for (const come_on how : {come_on::after_a_pause, come_on::by_the_console}) {
        SCOPED_TRACE(int(how));
        rig r({.disks = 1, .data_blocks = 1024, .server = SMALL_MODULE});
        filled_volume volume({.drives = {0}});
        if (how == come_on::after_a_pause) {
            turn_drive_caches_on(r, 1);
            ASSERT_TRUE(ok(host::ciss({}, {{SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}})));
        }
        host::set_cache(HOLDING_DIRTY_LINES);
        ASSERT_FALSE(r.disk(0).write_cache_enabled());

        // A disk loses only some of its cached writes, so each line gets one of its own.
        for (u64 block = 0; block < 384; block += host::CACHE_LINE_BLOCKS) {
            const bytes written = random_blocks(20, block);
            ASSERT_TRUE(ok(host::write_blocks(volume.unit, block, written)));
            std::ranges::copy(written, &volume.data[block * machine::SECTOR_BYTES]);
        }
        ASSERT_TRUE(ok(host::flush_volume(volume.unit)));
        if (how == come_on::after_a_pause) {
            ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        } else {
            r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_WRITE_CACHE_ON.bits));
        }
        ASSERT_TRUE(r.disk(0).write_cache_enabled());

        // A read that misses has the dirty lines in its range flushed.
        EXPECT_TRUE(volume.is_whole());
        r.restart();
        EXPECT_TRUE(volume.is_whole());
    }
}

// Parity writes wait for the slow disk's reads, and reach the others when those have their caches on.
TEST(DrivesCachesOn, AForcedWriteThatIsUnderWayWhenTheyComeOnOutlivesThePower)
{
    constexpr unsigned WRITERS = 100, DISKS = 3, APART = 16;
    for (const u64 seed : seeds(3)) {
        SCOPED_TRACE(command_to_repeat(seed));
        const come_on how{int(seed % 3)};
        rig r({.disks = DISKS, .data_blocks = 1024, .seed = seed});
        const filled_volume volume({.level = raid5, .drives = {0, 1, 2}, .blocks = WRITERS * APART});
        if (how == come_on::after_a_pause) {
            turn_drive_caches_on(r, DISKS);
            ASSERT_TRUE(ok(host::ciss({}, {{SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}})));
        }
        ASSERT_FALSE(r.disk(0).write_cache_enabled());

        // The power goes with the first flush that would make the writes safe after all.
        std::atomic<bool> caches_on{false};
        for (unsigned disk = 0; disk < DISKS; disk++) {
            r.disk(disk).answer_late(disk == DISKS - 1 ? 2 * NS_PER_MS : 100 * NS_PER_US);
            r.disk(disk).on_command([&](const machine::ata_command &command) {
                caches_on = caches_on || command.opcode == machine::ata::SET_FEATURES;
                if (caches_on && command.opcode == machine::ata::FLUSH_CACHE_EXT)
                    r.cut_power();
                return machine::fault{};
            });
        }

        std::vector<bytes> answered(WRITERS), sent(WRITERS);
        EXPECT_TRUE(r.run_until_power_cut([&] {
            std::vector<thread> writers;
            for (u64 writer = 0; writer < WRITERS; writer++)
                writers.emplace_back("writer", [&, writer] {
                    for (u64 version = 1;; version++) {
                        sent[writer] = random_blocks(1, version << 16 | writer);
                        host::command forced{cdb_10(SCSI_WRITE_10, u32(writer * APART), 1), 0, sent[writer]};
                        forced.cdb[1] = 0x08;
                        if (host::scsi(volume.unit, forced))
                            answered[writer] = sent[writer];
                    }
                });
            msleep(1000 + seed);
            if (how == come_on::after_a_pause) {
                EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
            } else if (how == come_on::by_the_console) {
                r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_WRITE_CACHE_ON.bits));
            } else {
                controller_parameter_buffer wanted = host::sense_parameters();
                wanted.drive_cfg_flags |= DRIVE_CFG_WRITE_CACHE_ON.bits;
                host::set_parameters(wanted);
            }
            msleep(10000);
        }));
        for (unsigned disk = 0; disk < DISKS; disk++)
            r.disk(disk).on_command(nullptr);

        r.restart();
        for (u64 writer = 0; writer < WRITERS; writer++) {
            ASSERT_FALSE(answered[writer].empty());
            EXPECT_TRUE(volume_holds(volume.unit, writer * APART, answered[writer]) ||
                        volume_holds(volume.unit, writer * APART, sent[writer]))
                << "block " << writer * APART;
        }
    }
}

// The module holds data for a volume whose disk is away, while another volume is served.
struct absent_volume {
    rig r{{.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume away{{.drives = {0}}};
    filled_volume served{{.drives = {1}}};

    absent_volume()
    {
        host::set_cache(HOLDING_DIRTY_LINES);
        away.data = random_blocks(384, 7);
        EXPECT_TRUE(ok(host::write_blocks(away.unit, 0, away.data)));
        r.restart(false);
        r.pull(0);
        r.load();
        msleep(30000);
    }

    void bring_back(bool alone = false)
    {
        r.restart(false);
        r.plug(0, r.disk(0));
        if (alone)
            r.pull(1);
        r.load();
    }
};

void save_record(unsigned unit, unsigned times = 1)
{
    for (unsigned save = 0; save < times; save++)
        ASSERT_TRUE(
            ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "x"}), {static_cast<u8>(unit)})));
}

TEST(DataOfAnAbsentVolume, IsNotJudgedByTheSavesOfOtherVolumes)
{
    rig r{{.disks = 2, .data_blocks = 1024, .server = SMALL_MODULE}};
    const filled_volume first({.drives = {0}});
    filled_volume second({.drives = {1}}, 2);
    host::set_cache(HOLDING_DIRTY_LINES);

    r.restart(false);
    r.pull(1);
    r.load();
    save_record(first.unit, 5);

    r.restart(false);
    r.plug(1, r.disk(1));
    r.pull(0);
    r.load();
    second.refill(3);

    r.restart(false);
    EXPECT_FALSE(same_blocks(r.disk(1).peek(0, 384), second.data));
    r.plug(0, r.disk(0));
    r.load();
    EXPECT_TRUE(first.is_whole());
    EXPECT_TRUE(second.is_whole());
}

TEST(DataOfAMirror, IsNotWrittenToADiskThatHadLeftIt)
{
    for (const bool configuration_changed : {false, true}) {
        SCOPED_TRACE(configuration_changed);
        rig r{{.disks = 3, .data_blocks = 1024, .server = SMALL_MODULE}};
        filled_volume mirror({.level = RAID1.level, .drives = {0, 1}});
        host::set_cache(HOLDING_DIRTY_LINES);
        r.pull(0);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
        mirror.refill(4);
        host::flush_cache(true);
        host::flush_cache(false);
        ASSERT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
        std::optional<filled_volume> newcomer;
        if (configuration_changed)
            newcomer.emplace(host::volume_request{.drives = {2}}, 5);
        const bytes posted = random_blocks(20, 6);
        ASSERT_TRUE(ok(host::write_blocks(mirror.unit, 0, posted)));
        std::ranges::copy(posted, mirror.data.begin());

        r.restart(false);
        ASSERT_FALSE(same_blocks(r.disk(1).peek(0, 20), posted));
        r.plug(0, r.disk(0));
        r.pull(1);
        r.pull(2);
        r.load();
        bytes read(384 * machine::SECTOR_BYTES);
        EXPECT_FALSE(ok(host::read_blocks(mirror.unit, 0, read)));
        EXPECT_FALSE(host::can_be_accepted(*host::find_volume(mirror.unit))) << "the posted data would be lost unasked";

        r.restart(false);
        r.pull(0);
        r.plug(1, r.disk(1));
        r.plug(2, r.disk(2));
        r.load();
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
        EXPECT_TRUE(!newcomer || newcomer->is_whole());
    }
}

// Servers with a cache module each. The other one has settings of its own.
const machine_choice HOME{.cache_module = SMALL_MODULE.cache_module};
const machine_choice TWIN{.nvram = 1, .cache_module = SMALL_MODULE.cache_module};

// The module alone has what the volume was filled with last. The disk still has older data.
void cut_power_before_flush(travelling_disks &disks, char disk, const filled_volume &volume)
{
    disks->cut_power();
    ASSERT_FALSE(same_blocks(disks[disk].peek(0, volume.data.size() / machine::SECTOR_BYTES), volume.data));
}

void post_and_cut_power(travelling_disks &disks, char disk, filled_volume &volume)
{
    host::set_cache(HOLDING_DIRTY_LINES);
    volume.refill(2);
    cut_power_before_flush(disks, disk, volume);
}

TEST(PostedWrite, DoesNotWaitForTheRealHostsDisk)
{
    travelling_disks disks;
    disks.start("a", HOME);
    filled_volume volume({.drives = {0}});
    host::set_cache();
    for (const unsigned minutes : {0, 1, 8}) {
        msleep(minutes * 60'000);
        syncs = 0;
        volume.refill(minutes);
        std::ignore = host::sense_cache();
        volume.refill(minutes + 1);
        EXPECT_EQ(syncs, 0u) << "after " << minutes << " minutes of rest";
    }
}

// The module has been in use before, in both cases, but long ago.
TEST(CrashOfTheRealHost, IsALossOnlyIfSomethingWasDirty)
{
    for (const bool dirty : {false, true}) {
        SCOPED_TRACE(dirty);
        travelling_disks disks;
        disks.start("a", HOME);
        filled_volume volume({.drives = {0}});
        host::set_cache(dirty ? HOLDING_DIRTY_LINES : host::cache_request{});
        volume.refill(2);
        msleep(660'000);

        disks.crash_host(HOME);
        disks.start("a", HOME);
        const cache_status_bits status = host::status_of(host::sense_cache());
        EXPECT_EQ(status.has(CACHE_STATUS_DATA_LOST_BY_ERROR), dirty);
        EXPECT_EQ(status.has(CACHE_STATUS_ENABLED), !dirty);
        EXPECT_EQ(volume.is_whole(), !dirty);
    }
}

TEST(DataOfAMirror, GoesOnlyToItsOwnHalfWhenAStartHasRefusedBoth)
{
    for (const std::string_view kept : {"a", "b"}) {
        SCOPED_TRACE(kept);
        travelling_disks disks;
        disks.start("ab", HOME);
        filled_volume mirror({.level = RAID1.level, .drives = {0, 1}});
        filled_volume elsewhere = mirror;
        host::set_cache(HOLDING_DIRTY_LINES);
        disks->pull(1);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
        mirror.refill(2);
        cut_power_before_flush(disks, 'a', mirror);
        disks.start(".b", OTHER_NVRAM);
        elsewhere.refill(3);
        save_record(elsewhere.unit, 20);

        disks.start("ab", HOME);
        EXPECT_EQ(host::find_volume(mirror.unit)->state, VOL_WRONG_REPLACE);

        // The other half has never heard of the posted data, which would be lost: that takes the host's word.
        disks.start(kept, HOME);
        if (kept == "b") {
            EXPECT_EQ(host::find_volume(mirror.unit)->state, VOL_FAILED);
            host::accept_media(mirror.unit);
        }
        EXPECT_TRUE((kept == "a" ? mirror : elsewhere).is_whole(VOL_DEGRADED));
    }
}

// Only one half has been here since the module's memory was last empty, and that got the data alone.
struct halved_mirror {
    travelling_disks disks;
    std::optional<filled_volume> volume;

    halved_mirror()
    {
        disks.start("ab", HOME);
        volume.emplace(host::volume_request{.level = RAID1.level, .drives = {0, 1}});
        host::set_cache(HOLDING_DIRTY_LINES);
        host::flush_cache();
        disks.start("a", HOME);
        const bytes posted = random_blocks(20, 6);
        EXPECT_TRUE(ok(host::write_blocks(volume->unit, 0, posted)));
        std::ranges::copy(posted, volume->data.begin());
        disks->cut_power();
        EXPECT_FALSE(same_blocks(disks['a'].peek(0, 20), posted));
    }
};

TEST(DataOfAMirror, IsNotWrittenToAHalfThatWasAwayAllTheTime)
{
    halved_mirror mirror;
    mirror.disks.start(".b", HOME);
    bytes read(mirror.volume->data.size());
    EXPECT_FALSE(ok(host::read_blocks(mirror.volume->unit, 0, read)));
    mirror.disks.start("a", HOME);
    EXPECT_TRUE(mirror.volume->is_whole(VOL_DEGRADED));
}

// 'c' had left first, and 'b' next.
TEST(DataOfAMirror, IsGivenUpForTheLatestCopyThatIsLeft)
{
    travelling_disks disks;
    disks.start("abc", HOME);
    filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});
    const auto pull = [&](unsigned bay) {
        host::flush_cache();
        disks->pull(bay);
        ASSERT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
    };
    pull(2);
    mirror.refill(2);
    pull(1);
    filled_volume lost = mirror;
    host::set_cache(HOLDING_DIRTY_LINES);
    lost.refill(3);
    cut_power_before_flush(disks, 'a', lost);

    disks.start(".bc", HOME);
    EXPECT_EQ(host::find_volume(mirror.unit)->state, VOL_FAILED);
    host::accept_media(mirror.unit);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(same_blocks(disks['c'].peek(0, 384), mirror.data));
}

TEST(DataOfAMirror, OutlastsARebuildOfItsOtherHalfOnAnotherServer)
{
    for (const auto &[back, state] : {std::pair{"ab", VOL_OK}, {".b", VOL_DEGRADED}}) {
        halved_mirror mirror;
        mirror.disks.start("ab", TWIN);
        ASSERT_TRUE(reaches_state(mirror.volume->unit, VOL_OK));
        mirror.disks.start(back, HOME);
        ASSERT_TRUE(reaches_state(mirror.volume->unit, state));
        EXPECT_TRUE(mirror.volume->is_whole(state));
    }
}

TEST(DataOfAMirror, OutlastsThatAlsoIfTheRebuiltHalfHasThenBeenAloneThere)
{
    halved_mirror mirror;
    for (const std::string_view bays : {"ab", ".b"}) {
        mirror.disks.start(bays, TWIN);
        ASSERT_TRUE(reaches_state(mirror.volume->unit, bays == "ab" ? VOL_OK : VOL_DEGRADED));
    }
    mirror.disks.start(".b", HOME);
    EXPECT_TRUE(mirror.volume->is_whole(VOL_DEGRADED));
}

// The module has never met the other two copies, so it can't tell that they weren't used without it.
TEST(DataOfAMirror, OutlastsItsOnlyCopysJoiningAnotherArray)
{
    travelling_disks disks;
    disks.start("...d", OTHER_NVRAM);
    const filled_volume resident({.drives = {3}}, 9);
    save_record(resident.unit, 20);
    disks.start("abc", OTHER_NVRAM);
    filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});

    disks.start("a", HOME);
    post_and_cut_power(disks, 'a', mirror);

    disks.start("...d", HOME);
    disks.start("a..d", HOME);
    mirror.unit = resident.unit == 0 ? 1 : 0;
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(resident.is_whole());
}

TEST(DataOfAnAbsentVolume, StopsNoStartWithADiskThatHasNeverHeardOfTheVolume)
{
    travelling_disks disks;
    disks.start("..c", OTHER_NVRAM);
    filled_volume newcomer({.drives = {2}, .blocks = 256}, 5);
    disks.start("ab", HOME);
    const filled_volume first({.drives = {0}});
    const filled_volume second({.drives = {1}});
    host::set_cache(HOLDING_DIRTY_LINES);

    disks.start(".bc", HOME);
    newcomer.unit = host::list_volumes().back().unit;
    host::set_cache(HOLDING_DIRTY_LINES);
    newcomer.refill(6);
    cut_power_before_flush(disks, 'c', newcomer);

    disks.start("a", HOME);
    EXPECT_TRUE(first.is_whole());
    disks.start("abc", HOME);
    EXPECT_TRUE(first.is_whole());
    EXPECT_TRUE(second.is_whole());
    EXPECT_TRUE(newcomer.is_whole());
}

TEST(DataOfAnAbsentVolume, FindsItUnderAnotherUnitNumber)
{
    travelling_disks disks;
    disks.start("..c", HOME);
    const filled_volume resident({.drives = {2}}, 9);
    disks.start("ab", OTHER_NVRAM);
    filled_volume first({.drives = {0}}), second({.drives = {1}});

    disks.start("ab", HOME);
    host::set_cache(HOLDING_DIRTY_LINES);
    first.refill(2);
    second.refill(3);
    cut_power_before_flush(disks, 'a', first);

    // The resident has the first number, so the second volume's number goes to the first.
    disks.start("c", HOME);
    EXPECT_TRUE(resident.is_whole());
    disks.start("bca", HOME);
    for (filled_volume *moved : {&first, &second}) {
        moved->unit++;
        EXPECT_TRUE(moved->is_whole());
    }
    EXPECT_TRUE(resident.is_whole());
}

// No cache is configured for the first volume on other disks as long as the module holds that data.
TEST(DataOfAnAbsentVolume, LeavesTheCacheInUseWhenItsDisksAreBack)
{
    travelling_disks disks;
    disks.start("a", HOME);
    filled_volume volume({.drives = {0}});
    post_and_cut_power(disks, 'a', volume);
    disks.start(".b", HOME);
    const filled_volume other({.drives = {1}}, 9);

    disks.start("ab", HOME);
    volume.unit = other.unit == 0 ? 1 : 0;
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(other.is_whole());
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
}

// A save begins with the first copy, on each disk.
bool is_save(const machine::ata_command &command)
{
    constexpr u64 DATA_BLOCKS = 1024;
    return command.is_write() && command.lba == DATA_BLOCKS + stored_record::FIRST_COPY;
}

// Cuts the power at the disks' save with this number, before or after the disk has carried it out. False when the start
// has ended before.
bool cut_start_at(travelling_disks &disks, std::string_view bays, machine_choice server, unsigned number,
                  bool carried_out)
{
    server.load = false;
    rig &r = disks.start(bays, server);
    std::atomic<unsigned> seen = 0;
    for (char name : bays)
        disks[name].on_command([&](const machine::ata_command &command) {
            if (!is_save(command) || seen++ != number)
                return machine::fault{};
            return machine::fault{.only_blocks = carried_out ? ~0u : 0, .after = [&r] { r.cut_power(); }};
        });
    const bool cut = r.run_until_power_cut([&] { r.load(); });
    for (char name : bays)
        disks[name].on_command(nullptr);
    return cut;
}

// The first save of the start that joins them has given 'a' and 'b' another signature, and the power cuts the second.
TEST(DataOfAnAbsentVolume, OutlastsAPowerCutInTheStartThatJoinsItsDisksWithOthers)
{
    travelling_disks disks;
    disks.start("ab", HOME);
    filled_volume awaited({.drives = {0, 1}});
    host::set_cache(HOLDING_DIRTY_LINES);
    awaited.refill(2);
    disks->cut_power();
    disks.start("..cd", HOME);
    const filled_volume other({.drives = {2, 3}});

    constexpr unsigned DISKS = 4;
    ASSERT_TRUE(cut_start_at(disks, "abcd", HOME, DISKS, false));
    disks.start("abcd", HOME);
    awaited.unit = other.unit == 0 ? 1 : 0;
    EXPECT_TRUE(awaited.is_whole());
    EXPECT_TRUE(other.is_whole());
}

// SET_CACHE is the host's order to give the data up. The volume's disks don't hear of it.
TEST(DataOfAnAbsentVolume, IsReportedAsLostOnItsReturnIfTheHostHasGivenItUp)
{
    for (const bool alone : {true, false}) {
        SCOPED_TRACE(alone);
        travelling_disks disks;
        disks.start("a", HOME);
        const filled_volume volume({.drives = {0}});
        host::set_cache(HOLDING_DIRTY_LINES);
        ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, random_blocks(20, 2))));
        disks->cut_power();

        disks.start(".b", HOME);
        const filled_volume resident({.drives = {1}}, 9);
        host::set_cache();

        const std::string_view bays = alone ? "a" : "ab";
        for (unsigned number = 0; cut_start_at(disks, bays, HOME, number, true); number++) {
        }
        disks.start(bays, HOME);
        const unsigned unit = alone || resident.unit != 0 ? 0 : 1;
        EXPECT_EQ(host::find_volume(unit)->state, VOL_FAILED);
        host::accept_media(unit);
        for (const bool restarted : {false, true}) {
            if (restarted)
                disks->restart();
            EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);
            EXPECT_TRUE(volume_holds(unit, 0, volume.data));
            EXPECT_TRUE(alone || resident.is_whole());
        }
    }
}

// A good disk is missing from another volume, and that start serves nothing until the host deletes this one.
TEST(DataOfAnAbsentVolume, IsReportedAsLostAtOnceWhenTheHostOverrulesTheStartThatFindsItsDisk)
{
    travelling_disks disks;
    disks.start("..c", HOME);
    const filled_volume volume({.drives = {2}});
    host::set_cache(HOLDING_DIRTY_LINES);
    ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, random_blocks(20, 2))));
    disks->cut_power();

    disks.start("ab.e", HOME);
    const filled_volume mirror({.level = RAID1.level, .drives = {0, 1}}, 9);
    const filled_volume bystander({.drives = {3}}, 8);
    host::set_cache();
    host::fail_drive(1);

    disks.start("d.ce", HOME);
    ASSERT_EQ(host::find_volume(mirror.unit)->state, VOL_WRONG_REPLACE);
    host::delete_volume(mirror.unit);
    const unsigned unit = host::list_volumes().back().unit;
    EXPECT_EQ(host::find_volume(unit)->state, VOL_FAILED);
    EXPECT_TRUE(bystander.is_whole());

    host::accept_media(unit);
    disks->restart();
    EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);
    EXPECT_TRUE(volume_holds(unit, 0, volume.data));
}

TEST(DataOfAnAbsentVolume, OutlastsAPowerCutWhileItsDiskJoinsAYoungerConfiguration)
{
    for (const bool written : {false, true}) {
        SCOPED_TRACE(written);
        travelling_disks disks;
        disks.start(".b", OTHER_NVRAM);
        const filled_volume resident({.drives = {1}}, 9);
        disks.start("a", HOME);
        filled_volume volume({.drives = {0}});
        save_record(volume.unit, 20);
        post_and_cut_power(disks, 'a', volume);

        disks.start(".b", HOME);
        rig &r = disks.start("ab", {.load = false, .cache_module = HOME.cache_module});
        disks['a'].on_command([&](const machine::ata_command &command) {
            if (!is_save(command))
                return machine::fault{};
            return machine::fault{.only_blocks = written ? command.blocks() : 0, .after = [&] { r.cut_power(); }};
        });
        ASSERT_TRUE(r.run_until_power_cut([&] { r.load(); }));
        disks['a'].on_command(nullptr);

        disks.start("ab", HOME);
        volume.unit = resident.unit == 0 ? 1 : 0;
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(resident.is_whole());
    }
}

u64 save_count(machine::disk &disk)
{
    return stored_record(disk).get(stored_record::SAVE_COUNT, 4);
}

// The power cuts the first save during `work`: disk 'a' gets the record, and 'b' has yet to.
void cut_half_way_through_save(travelling_disks &disks, const std::function<void()> &work)
{
    const stored_record record_of_b(disks['b']);
    disks['a'].on_command([&](const machine::ata_command &command) {
        const bool has_first_copy = is_save(command) && command.lba == 1024 + stored_record::FIRST_COPY;
        return has_first_copy ? machine::fault{.after = [&] { disks->cut_power(); }} : machine::fault{};
    });
    disks['b'].on_command([&](const machine::ata_command &command) {
        return is_save(command) ? machine::fault{.only_blocks = 0} : machine::fault{};
    });
    ASSERT_TRUE(disks->run_until_power_cut(work));
    for (char name : {'a', 'b'})
        disks[name].on_command(nullptr);
    record_of_b.write_both_copies(disks['b']);  // the power may have gone while it was being written
    ASSERT_LT(save_count(disks['b']), save_count(disks['a']));
}

// Each start is about to write the data to 'b'. The first has told only 'a' of that, and the second nobody.
TEST(DataOfAnAbsentVolume, OutlastsPowerCutsInTheStartsBeforeAndAfterItsAbsence)
{
    travelling_disks disks;
    disks.start("ab", HOME);
    const filled_volume other({.drives = {0}});
    filled_volume volume({.drives = {1}});
    post_and_cut_power(disks, 'b', volume);

    machine_choice not_loaded = HOME;
    not_loaded.load = false;
    disks.start("ab", not_loaded);
    cut_half_way_through_save(disks, [&] { disks->load(); });
    disks.start("a", HOME);
    ASSERT_TRUE(cut_start_at(disks, "ab", HOME, 0, false));
    disks.start("ab", HOME);
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(other.is_whole());
}

void visit_for_half_a_save(travelling_disks &disks)
{
    disks.start("ab", OTHER_NVRAM);
    cut_half_way_through_save(disks, [] { save_record(0); });
}

// The host reads, and the controller saves for its own reasons.
void visit_without_writing(travelling_disks &disks, machine_choice server, const filled_volume &volume)
{
    disks.start("ab", server);
    bytes read(volume.data.size());
    EXPECT_TRUE(ok(host::read_blocks(volume.unit, 0, read)));
    save_record(volume.unit, 3);
    msleep(2000);
}

TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataIfNothingWasWrittenThere)
{
    for (const machine_choice &there : {OTHER_NVRAM, TWIN}) {
        travelling_disks disks;
        disks.start("ab", HOME);
        filled_volume single({.drives = {0}}), mirror({.level = RAID1.level, .drives = {0, 1}, .offset = 384});
        host::set_cache(HOLDING_DIRTY_LINES);
        single.refill(2);
        mirror.refill(3);
        cut_power_before_flush(disks, 'a', single);
        visit_without_writing(disks, there, single);
        disks.start("ab", HOME);
        EXPECT_TRUE(single.is_whole());
        EXPECT_TRUE(mirror.is_whole());
    }
}

TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataIfThePowerCutsTheStartThereAndThenTheStartAtHome)
{
    for (const bool mirrored : {false, true}) {
        for (const bool carried_out : {false, true}) {
            bool cut = true;
            for (unsigned number = 0; cut && !HasFailure(); number++) {
                SCOPED_TRACE(testing::Message()
                             << "mirrored " << mirrored << ", save " << number << ", carried out " << carried_out);
                travelling_disks disks;
                disks.start("ab", HOME);
                std::optional<filled_volume> other;
                if (!mirrored)
                    other.emplace(host::volume_request{.drives = {0}});
                filled_volume volume(mirrored ? host::volume_request{.level = RAID1.level, .drives = {0, 1}}
                                              : host::volume_request{.drives = {1}},
                                     2);
                host::set_cache(HOLDING_DIRTY_LINES);
                volume.refill(3);
                if (other)
                    other->refill(4);
                cut_power_before_flush(disks, 'b', volume);
                visit_for_half_a_save(disks);

                cut = cut_start_at(disks, "ab", HOME, number, carried_out);
                disks.start("ab", HOME);
                EXPECT_TRUE(volume.is_whole());
                EXPECT_TRUE(!other || other->is_whole());
            }
        }
    }
}

// The start at home that was cut has given 'a' a configuration which 'b' has got elsewhere.
TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataIfThePowerHasCutTheStartAtHomeBefore)
{
    bool cut = true;
    for (unsigned number = 0; cut && !HasFailure(); number++) {
        SCOPED_TRACE(number);
        travelling_disks disks;
        disks.start("ab", HOME);
        filled_volume volume({.drives = {0}});
        const filled_volume other({.drives = {1}}, 5);
        post_and_cut_power(disks, 'a', volume);
        disks.start(".b", TWIN);
        const filled_volume newcomer({.drives = {1}, .blocks = 256}, 7);

        cut = cut_start_at(disks, "ab", HOME, number, false);
        visit_without_writing(disks, TWIN, volume);
        disks.start("ab", HOME);
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(other.is_whole());
        EXPECT_TRUE(newcomer.is_whole());
    }
}

TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataHoweverOftenThePowerCutsTheStartThere)
{
    bool first_cut = true;
    for (unsigned first = 0; first_cut && !HasFailure(); first++) {
        bool second_cut = true;
        for (unsigned second = 0; second_cut && !HasFailure(); second++) {
            SCOPED_TRACE(testing::Message() << "cut at save " << first << ", then at " << second);
            travelling_disks disks;
            disks.start("ab", HOME);
            filled_volume single({.drives = {0}}), striped({.drives = {0, 1}, .offset = 384});
            host::set_cache(HOLDING_DIRTY_LINES);
            single.refill(2);
            striped.refill(3);
            cut_power_before_flush(disks, 'a', single);

            const machine_choice &there = first % 2 != 0 ? TWIN : OTHER_NVRAM;
            first_cut = cut_start_at(disks, "ab", there, first, second % 2 != 0);
            second_cut = cut_start_at(disks, "ab", there, second, true);
            disks.start("ab", HOME);
            EXPECT_TRUE(single.is_whole());
            EXPECT_TRUE(striped.is_whole());
        }
    }
}

TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataAlsoWhenTheyArePluggedBackInWhileHomeRuns)
{
    travelling_disks disks;
    disks.start("abc", HOME);
    std::deque<filled_volume> volumes;
    for (const unsigned drive : {0, 1, 2})
        volumes.emplace_back(host::volume_request{.drives = {drive}});
    host::set_cache(HOLDING_DIRTY_LINES);
    for (filled_volume &volume : volumes)
        volume.refill(2);
    cut_power_before_flush(disks, 'a', volumes[0]);
    visit_for_half_a_save(disks);

    disks.start("..c", HOME);
    for (const unsigned bay : {0, 1}) {
        disks->plug(bay, disks[char('a' + bay)]);
        ASSERT_TRUE(eventually([=] { return host::sense_unit_status(bay).media_exchanged != 0; }));
        host::accept_media(bay);
    }
    for (const filled_volume &volume : volumes)
        EXPECT_TRUE(volume.is_whole());
}

TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGetThere)
{
    struct visit {
        const char *name;
        machine_choice server;
        std::string_view bays = "a";
        bool home_was_saving = false;
        bool known_there = false;
    };
    for (const visit &it :
         {visit{"without a module", OTHER_NVRAM}, visit{"with a module too", TWIN},
          visit{"in the middle of a save", TWIN, "a", true}, visit{"beside a younger configuration", OTHER_NVRAM, "ab"},
          visit{"a second time", TWIN, "a", false, true}}) {
        SCOPED_TRACE(it.name);
        travelling_disks disks;
        disks.start(".b", it.server);
        const filled_volume resident({.drives = {1}}, 9);
        disks.start("a", HOME);
        filled_volume volume({.drives = {0}});
        save_record(volume.unit, 20);
        if (it.known_there) {
            disks.start("a", it.server);
            disks.start("a", HOME);
        }
        host::set_cache(HOLDING_DIRTY_LINES);
        volume.refill(2);
        if (it.home_was_saving) {
            disks['a'].on_command([&](const machine::ata_command &command) {
                return command.is_write() ? machine::fault{.only_blocks = 0, .after = [&] { disks->cut_power(); }}
                                          : machine::fault{};
            });
            ASSERT_TRUE(disks->run_until_power_cut([&] { save_record(volume.unit); }));
            disks['a'].on_command(nullptr);
        } else {
            disks->cut_power();
        }
        ASSERT_FALSE(same_blocks(disks['a'].peek(0, 384), volume.data));

        disks.start(it.bays, it.server);
        volume.unit = host::list_volumes().back().unit;
        volume.refill(5);
        host::flush_cache();
        disks->cut_power();
        ASSERT_TRUE(same_blocks(disks['a'].peek(0, 384), volume.data));
        disks.start("a", HOME);
        volume.unit = host::list_volumes().back().unit;
        EXPECT_TRUE(volume.is_whole());
    }
}

// The power has cut the start that joins 'a' and 'b' with 'c' when only 'a' had the record. What that says of 'b' is
// out of date when 'b' comes back, and the next start there is cut too.
TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGetBetweenTwoStartsThatThePowerCuts)
{
    bool cut = true;
    for (unsigned number = 0; cut && !HasFailure(); number++) {
        SCOPED_TRACE(number);
        travelling_disks disks;
        disks.start("..c", OTHER_NVRAM);
        const filled_volume resident({.drives = {2}}, 9);
        save_record(resident.unit, 20);
        disks.start("ab", HOME);
        filled_volume first({.drives = {0}}), second({.drives = {1}});
        post_and_cut_power(disks, 'b', second);

        disks.start("abc", {.nvram = OTHER_NVRAM.nvram, .load = false});
        cut_half_way_through_save(disks, [&] { disks->load(); });
        disks.start(".b", NO_NVRAM);
        second.unit = host::list_volumes().back().unit;
        second.refill(3);

        cut = cut_start_at(disks, "abc", OTHER_NVRAM, number, true);
        disks.start(".b", HOME);
        second.unit = host::list_volumes().back().unit;
        EXPECT_TRUE(second.is_whole());
    }
}

// The start at home serves nothing because of another volume, until the host overrules that.
TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGetThereThoughTheHostOverrulesTheStartAtHome)
{
    travelling_disks disks;
    disks.start("abc", HOME);
    filled_volume mirror({.level = RAID1.level, .drives = {0, 1}}), single({.drives = {2}});
    post_and_cut_power(disks, 'c', single);

    disks.start(".bc", OTHER_NVRAM);
    single.refill(3);
    mirror.refill(3);
    disks.start("a", HOME);
    mirror.refill(4);

    disks.start("abc", HOME);
    ASSERT_EQ(host::find_volume(mirror.unit)->state, VOL_WRONG_REPLACE);
    EXPECT_TRUE(ok(host::bmic_write(BMIC_BYPASS_UNIT_STATE, {}, {static_cast<u8>(mirror.unit)})));
    host::flush_cache();
    EXPECT_TRUE(single.is_whole());
}

// A later save that is cut looks much like one of the start's. Firmware that saved only once there left the very counts
// that a cut of the second save does now.
TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGetThereThoughThePowerCutsTheNextSave)
{
    for (const bool saved_once : {false, true}) {
        SCOPED_TRACE(saved_once);
        travelling_disks disks;
        disks.start("ab", HOME);
        filled_volume mirror({.level = RAID1.level, .drives = {0, 1}});
        post_and_cut_power(disks, 'a', mirror);
        const u64 at_home = save_count(disks['a']);

        disks.start("ab", OTHER_NVRAM);
        mirror.refill(3);
        msleep(2000);  // the start has the record saved in the background too
        cut_half_way_through_save(disks, [&] { save_record(mirror.unit); });
        for (char name : {'a', 'b'}) {
            stored_record record(disks[name]);
            if (saved_once) {
                record.set(stored_record::SAVE_COUNT, at_home + (name == 'a' ? 2 : 1), 4);
            }
            record.seal();
            record.write_both_copies(disks[name]);
        }
        ASSERT_EQ(save_count(disks['b']) + 1, save_count(disks['a']));

        disks.start("ab", HOME);
        EXPECT_TRUE(mirror.is_whole());
    }
}

// 'b' has been there too, but only 'a' has been written, and before that. The power cuts two starts at home.
TEST(DisksOnAVisitToAnotherServer, GetTheirPostedDataThoughOthersOfTheirArrayWereWritten)
{
    for (unsigned save = 0; save < 4; save++) {
        SCOPED_TRACE(save);
        travelling_disks disks;
        disks.start("ab", HOME);
        const filled_volume first({.drives = {0}});
        filled_volume awaited({.drives = {1}});
        post_and_cut_power(disks, 'b', awaited);

        disks.start("a", OTHER_NVRAM);
        const filled_volume second({.drives = {0}});
        disks.start("ab", OTHER_NVRAM);
        for (int start = 0; start < 2; start++)
            ASSERT_TRUE(cut_start_at(disks, "ab", HOME, save, true));
        disks.start("ab", OTHER_NVRAM);
        disks.start("ab", HOME);
        EXPECT_TRUE(awaited.is_whole());
    }
}

// The power goes when backup power is on for the first write, and the module has nothing of that yet.
TEST(DisksOnAVisitToAnotherServer, FindNothingDiscardedOfAnEmptyModule)
{
    travelling_disks disks;
    disks.start("a", HOME);
    filled_volume volume({.drives = {0}});
    host::set_cache(HOLDING_DIRTY_LINES);
    ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, random_blocks(1, 2))));
    disks->cut_power();
    const std::span<u8> memory = disks->server().module()->memory();
    std::ranges::fill(memory.subspan(sizeof(cache_configuration_area), sizeof(status_entry) * memory.size() / 16384),
                      0);

    disks.start("a", OTHER_NVRAM);
    volume.refill(3);
    disks.start("a", HOME);
    EXPECT_TRUE(disks->logged("dirty cache found!"));
    EXPECT_FALSE(host::status_of(host::sense_cache()).has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED));
    EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
    EXPECT_TRUE(volume.is_whole());
}

// 'a' has been written alone, and 'b' has got that in a rebuild. Then 'b' comes home alone, or both do after a save
// that the power has cut.
TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGotOneAfterTheOther)
{
    for (const bool is_cut : {false, true}) {
        SCOPED_TRACE(is_cut);
        travelling_disks disks;
        disks.start("ab", HOME);
        filled_volume mirror({.level = RAID1.level, .drives = {0, 1}});
        post_and_cut_power(disks, 'a', mirror);

        disks.start("a", OTHER_NVRAM);
        mirror.refill(3);
        disks.start("ab", OTHER_NVRAM);
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
        if (is_cut) {
            msleep(2000);
            cut_half_way_through_save(disks, [&] { save_record(mirror.unit); });
        }

        disks.start(is_cut ? "ab" : ".b", HOME);
        EXPECT_TRUE(mirror.is_whole(is_cut ? VOL_OK : VOL_DEGRADED));
    }
}

// The other server has a module too, and knows the last save as its own.
TEST(DisksOnAVisitToAnotherServer, KeepWhatTheyGetThereAfterAStartThatThePowerHasCut)
{
    for (const bool carried_out : {false, true}) {
        bool cut = true;
        for (unsigned number = 0; cut && !HasFailure(); number++) {
            SCOPED_TRACE(testing::Message() << "save " << number << ", carried out " << carried_out);
            travelling_disks disks;
            disks.start("ab", HOME);
            filled_volume mirror({.level = RAID1.level, .drives = {0, 1}});
            post_and_cut_power(disks, 'a', mirror);

            cut = cut_start_at(disks, "ab", TWIN, number, carried_out);
            disks.start("ab", TWIN);
            mirror.refill(3);
            host::flush_cache();
            disks->cut_power();
            ASSERT_TRUE(same_blocks(disks['b'].peek(0, 384), mirror.data));
            disks.start("ab", HOME);
            EXPECT_TRUE(mirror.is_whole());
        }
    }
}

TEST(DataOfAnAbsentVolume, OutlastsAChangeOfTheConfigurationWhetherOrNotThePowerCutsItsSave)
{
    for (const bool cut : {true, false}) {
        absent_volume v;
        v.r.disk(1).on_command([&](const machine::ata_command &command) {
            if (!cut || !command.is_write() || command.lba != 1024 + stored_record::FIRST_COPY)
                return machine::fault{};
            return machine::fault{.only_blocks = 0, .after = [&] { v.r.cut_power(); }};
        });
        ASSERT_EQ(v.r.run_until_power_cut([] { host::create_volume({.drives = {1}, .blocks = 256}); }), cut);
        v.r.disk(1).on_command(nullptr);

        v.bring_back();
        EXPECT_TRUE(v.away.is_whole()) << "cut: " << cut;
    }
}

TEST(DataOfAnAbsentVolume, IsThereAgainWithItsDiskThoughNoOtherDiskKnowsTheNewConfiguration)
{
    for (const bool deleted : {true, false}) {
        absent_volume v;
        if (deleted)
            host::delete_volume(v.served.unit);
        else
            host::create_volume({.drives = {1}, .blocks = 256});
        v.bring_back(!deleted);
        EXPECT_TRUE(v.away.is_whole()) << "deleted: " << deleted;
    }
}

TEST(DataOfAnAbsentVolume, IsNotWrittenOverWhatItsDiskHasGotElsewhereWhileTheOthersWentOn)
{
    for (const bool alone : {true, false}) {
        absent_volume v;
        v.served.refill(3);
        save_record(v.served.unit);

        machine::disk &disk = v.r.disk(0);
        stored_record record(disk);
        record.set(stored_record::SAVE_COUNT, record.get(stored_record::SAVE_COUNT, 4) + 1, 4);
        ASSERT_LE(record.get(stored_record::SAVE_COUNT, 4), save_count(v.r.disk(1)));
        record.seal();
        record.write_both_copies(disk);
        v.away.data = random_blocks(384, 8);
        disk.poke(0, v.away.data);

        v.bring_back(alone);
        EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED));
        EXPECT_TRUE(v.away.is_whole()) << "alone: " << alone;
    }
}

// The power has gone while the module held the only copy of `posted`.
class PreservedData : public testing::Test {
protected:
    PreservedData()
    {
        host::set_cache(HOLDING_DIRTY_LINES);
        EXPECT_TRUE(ok(host::write_blocks(volume.unit, 0, posted)));
        r.restart(false);
        EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), volume.data));
    }

    void exchange_disk(machine::disk *disk)
    {
        r.restart(false);
        if (r.server().device(0))
            r.pull(0);
        if (disk)
            r.plug(0, *disk);
        r.load();
    }

    std::span<status_entry> status_area()
    {
        return {reinterpret_cast<status_entry *>(&r.server().module()->memory()[sizeof(cache_configuration_area)]),
                512};
    }

    status_entry &add_data_of_absent_volume()
    {
        constexpr unsigned ABSENT_UNIT = 5;
        auto &area = *reinterpret_cast<cache_configuration_area *>(r.server().module()->memory().data());
        area.config_signature = area.config_signature + 1;
        area.volume_identity[ABSENT_UNIT] = 0x12345678;
        return status_area().back() = {u64{ABSENT_UNIT} << LINE_KEY_UNIT_SHIFT, 0xF};
    }

    rig r{{.disks = 1, .data_blocks = 1024, .server = SMALL_MODULE}};
    filled_volume volume{{.drives = {0}}};
    const bytes posted = random_blocks(384, 7);
};

TEST_F(PreservedData, WaitsForItsDisksAndIsNeverWrittenToOthers)
{
    exchange_disk(nullptr);
    r.reload();

    machine::disk &stranger = r.new_disk();
    exchange_disk(&stranger);
    const filled_volume theirs({.drives = {0}}, 9);
    for (const bool orderly : {true, false, false}) {
        orderly ? r.reload() : r.restart();
        EXPECT_TRUE(theirs.is_whole());
        EXPECT_FALSE(host::is_on(host::sense_cache()));
    }

    exchange_disk(&r.disk(0));
    EXPECT_TRUE(volume_holds(volume.unit, 0, posted));
    EXPECT_TRUE(same_blocks(stranger.peek(0, 384), theirs.data));
}

TEST_F(PreservedData, IsRestoredBesideDataOfAVolumeThatIsNotHere)
{
    const status_entry &theirs = add_data_of_absent_volume();
    for (const bool orderly : {true, false}) {
        r.load();
        EXPECT_TRUE(volume_holds(volume.unit, 0, posted));
        EXPECT_FALSE(host::is_on(host::sense_cache()));
        if (orderly)
            r.unload();
        r.restart(false);
        EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), posted));
        EXPECT_EQ(theirs.dirty_bits, 0xFu);
    }
}

// The area reads as if a copy over posted data had been cut. But older firmware has posted data since, or no copy can
// have gone there.
TEST_F(PreservedData, IsNotOverwrittenByACopyThatIsOutdatedOrSenseless)
{
    const std::span<u8> memory = r.server().module()->memory();
    auto &area = *reinterpret_cast<cache_configuration_area *>(memory.data());
    const auto line = static_cast<u32>(std::ranges::search(memory, posted).data() - memory.data());
    const struct {
        bool older_ran_last;
        u32 offset, length;
    } copies[] = {{true, line, 512}, {false, 0, 512}, {false, ~511u, 512}, {false, line, ~511u}};

    bytes newest = posted;
    for (const auto &[older_ran_last, offset, length] : copies) {
        SCOPED_TRACE(testing::Message() << length << " bytes at " << offset);
        if (older_ran_last)
            area.owners.proof_of_latest = ~area.owners.proof;
        area.overwriting_offset = offset;
        area.overwriting_bytes = length;
        r.load();
        EXPECT_TRUE(volume_holds(volume.unit, 0, newest));
        newest = random_blocks(384, offset + length);
        ASSERT_TRUE(ok(host::write_blocks(volume.unit, 0, newest)));
        r.restart(false);
    }
}

TEST_F(PreservedData, IsRestoredWhateverTheRecordSaysOfTheCache)
{
    stored_record record(r.disk(0));
    record.set(offsetof(ris, ctlr.cache_flags), 0);
    record.set(offsetof(ris, ctlr.uncached_volume_map), ~u64{0}, 8);
    record.seal();
    record.write_both_copies(r.disk(0));
    r.load();
    EXPECT_TRUE(volume_holds(volume.unit, 0, posted));
    EXPECT_FALSE(host::is_on(host::sense_cache()));

    volume.refill(2);
    r.restart();
    EXPECT_TRUE(volume.is_whole());
}

TEST_F(PreservedData, IsGoneForGoodOnceTheHostHasConfiguredTheCacheForOtherDisks)
{
    exchange_disk(&r.new_disk());
    filled_volume theirs({.drives = {0}}, 9);
    host::set_cache(HOLDING_DIRTY_LINES);

    // A single dirty line has the memory preserved again.
    ASSERT_TRUE(ok(host::write_blocks(theirs.unit, 0, blocks_of(theirs.data, 0, 1))));
    r.restart();
    EXPECT_TRUE(theirs.is_whole());
}

TEST_F(PreservedData, IsNeverWrittenOverWhatTheDisksHaveGotElsewhere)
{
    stored_record record(r.disk(0));
    record.set(stored_record::SAVE_COUNT, record.get(stored_record::SAVE_COUNT, 4) + 1, 4);
    record.seal();
    record.write_both_copies(r.disk(0));

    r.load();
    EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_OBSOLETE_DATA_DISCARDED));
    r.restart();
    EXPECT_TRUE(volume.is_whole());
}

TEST_F(PreservedData, IsNotServedAgainAfterAWriteThatCameWhileTheCacheWasStillOff)
{
    r.server().module()->backup().misbehave({.charge_ns = 40 * NS_PER_SECOND});
    r.load();
    volume.refill(2);
    ASSERT_FALSE(host::is_on(host::sense_cache()));
    ASSERT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
    EXPECT_TRUE(volume.is_whole());
}

TEST_F(PreservedData, OutlastsAStartThatHasNoMemoryForTheLineTables)
{
    r.expect_lockup();
    ASSERT_TRUE(r.run_until_power_cut([&] {
        set_failure_hook([&](std::string_view call) { return call == "__vmalloc" && r.logged("Initializing DirtyQ"); });
        r.clear_log();
        const thread loader("loader", [&] { (void)load_module_under_test({}); });
        EXPECT_TRUE(r.wait_for_log("ockup"));
        msleep(2000);
        r.cut_power();
    }));
    set_failure_hook(nullptr);
    EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), volume.data));

    r.restart();
    EXPECT_TRUE(volume_holds(volume.unit, 0, posted));
}

using BadStatusEntry = testing::WithParamInterface<std::tuple<u64, u32, const char *, bool>>;
class Corrupted : public PreservedData, public BadStatusEntry {};
INSTANTIATE_TEST_SUITE_P(Entries, Corrupted,
                         testing::Values(std::tuple{u64{64} << LINE_KEY_UNIT_SHIFT, 1u, "invalid status", false},
                                         std::tuple{u64{64} << LINE_KEY_UNIT_SHIFT, 1u, "invalid status", true},
                                         std::tuple{u64{1} << LINE_KEY_UNIT_SHIFT, 1u, "invalid status", false},
                                         std::tuple{u64{384 / 32}, 0x80000000u, "invalid status", false},
                                         std::tuple{u64{3}, 1u, "duplicate tag", true}),
                         [](const auto &param_info) { return std::to_string(param_info.index); });

TEST_P(Corrupted, AStatusEntryStopsOneStartBeforeAnyLineIsWritten)
{
    const auto &[key, dirty_bits, message, beside_others] = GetParam();
    const status_entry *theirs = beside_others ? &add_data_of_absent_volume() : nullptr;
    status_area()[500] = {key, dirty_bits};
    r.expect_lockup();
    ASSERT_TRUE(r.run_until_power_cut([&] {
        const thread loader("loader", [&] { (void)load_module_under_test({}); });
        EXPECT_TRUE(r.wait_for_log(std::string("load_cache_status: ") + message));
        msleep(2000);
        r.cut_power();
    }));
    EXPECT_TRUE(r.logged("Lockup") || r.logged("LOCKUP"));

    r.restart();
    EXPECT_TRUE(host::status_of(host::sense_cache()).has(CACHE_STATUS_DATA_LOST_BY_ERROR));
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(!theirs || theirs->dirty_bits == 0xFu);
}

}  // namespace
}  // namespace tarvo::test
