// A fault that passes is the controller's business: the host never sees it, even on a volume without redundancy.
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/cache.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/moving_volume.h"
#include "tests/support/stored_record.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;

constexpr unsigned DISKS = 6;
constexpr u64 BLOCKS = 6 * 1024;

// Each disk has one mishap, at a command that the seed picks.
void arm_mishaps(rig &r, u64 seed, std::atomic<unsigned> &struck)
{
    for (unsigned number = 0; number < DISKS; number++) {
        machine::disk &disk = r.disk(number);
        const auto countdown = std::make_shared<std::atomic<int>>(random_below(8));
        disk.on_command([&disk, &struck, countdown, kind = (number + seed) % DISKS](const ata_command &command) {
            if (!(command.is_read() || command.is_write()) || command.lba >= BLOCKS || (*countdown)-- != 0)
                return fault{};
            struck++;
            if (kind == 0)
                disk.go_silent(machine::sata_device::silence::until_reset);
            constexpr fault::kind_type kinds[DISKS] = {fault::none,     fault::abort, fault::link_error,
                                                       fault::overflow, fault::lost,  fault::none};
            return fault{.kind = kinds[kind], .delay_ns = kind == DISKS - 1 ? 40 * NS_PER_SECOND : 0};
        });
    }
}

TEST(PassingDiskFaults, CostAStripedVolumeNoDataAndNoDrive)
{
    const machine::ahci_traits slow_link = {.engine_stop_ns = NS_PER_MS,
                                            .link_silence_ns = 5 * NS_PER_MS,
                                            .link_training_ns = NS_PER_MS,
                                            .device_ready_ns = 100 * NS_PER_MS};
    for (const u64 seed : seeds(6)) {
        SCOPED_TRACE(command_to_repeat(seed));
        std::atomic<unsigned> struck = 0;
        rig r({.disks = DISKS, .seed = seed, .server = {.adapters = seed % 2 ? slow_link : machine::ahci_traits{}}});
        const unsigned unit = host::create_volume({.drives = {0, 1, 2, 3, 4, 5}, .strip_blocks = 16, .blocks = BLOCKS});
        const bytes data = random_blocks(BLOCKS, seed);

        const auto in_pieces = [&](const std::function<void(u64 block, std::span<const u8> piece)> &work) {
            constexpr u64 THREADS = 8, PIECE = 48;
            std::vector<thread> threads;
            for (u64 first = 0; first < THREADS * PIECE; first += PIECE)
                threads.emplace_back("host", [&, first] {
                    for (u64 block = first; block < BLOCKS; block += THREADS * PIECE)
                        work(block,
                             std::span(data).subspan(block * machine::SECTOR_BYTES, PIECE * machine::SECTOR_BYTES));
                });
        };
        arm_mishaps(r, seed, struck);
        in_pieces(
            [&](u64 block, std::span<const u8> piece) { EXPECT_TRUE(ok(host::write_blocks(unit, block, piece))); });
        arm_mishaps(r, seed + 1, struck);
        in_pieces([&](u64 block, std::span<const u8> piece) { EXPECT_TRUE(volume_holds(unit, block, piece)); });

        EXPECT_EQ(struck, 2 * DISKS);
        EXPECT_EQ(host::find_volume(unit).value().state, VOL_OK);
    }
}

// What a disk can't flush it drops, and its next flush succeeds.
// `slow_after` delays all use of its data from then on.
void fail_flush(machine::disk &disk, unsigned which, std::atomic<unsigned> &flushes, u64 slow_after = 0)
{
    disk.on_command([=, &disk, &flushes](const ata_command &command) {
        if (command.opcode != machine::ata::FLUSH_CACHE_EXT || flushes++ != which) {
            const bool data =
                (command.is_read() || command.is_write()) && command.lba < disk.blocks() - RESERVED_BLOCKS;
            return fault{.delay_ns = data && flushes > which ? slow_after : 0};
        }
        disk.poke(0, disk.peek_what_is_flushed(0, disk.blocks()));
        return fault{fault::abort};
    });
}

// The controller's own flushes can meet that too.
TEST(FailedFlush, OfASaveLosesNoRecordAndIsToldToTheHostIfDataIsLost)
{
    for (const auto &[level, drives] :
         {std::pair{host::raid_level::raid0, 2u}, {host::raid_level::raid1, 2u}, {host::raid_level::raid5, 3u}})
        for (unsigned failing = 0; failing < 3; failing++) {
            SCOPED_TRACE(testing::Message() << int(level) << ", flush " << failing);
            rig r({.disks = drives + 3, .data_blocks = 1024});
            const filled_volume volume({.level = level, .drives = first_drives(drives), .alter = never_scan});
            const filled_volume other(
                {.level = host::raid_level::raid5, .drives = {drives, drives + 1, drives + 2}, .alter = never_scan});
            turn_drive_caches_on(r, drives + 3);
            const bytes data = random_blocks(384, 7);
            ASSERT_TRUE(ok(host::write_blocks(0, 0, data)));

            machine::disk &disk = r.disk(1);
            std::atomic<unsigned> flushes = 0;
            fail_flush(disk, failing, flushes);
            EXPECT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}))));
            EXPECT_GT(flushes, failing);
            for (const u64 place : {stored_record::FIRST_COPY, stored_record::SECOND_COPY})
                EXPECT_EQ(stored_record(disk, place).get(stored_record::SAVE_COUNT, 4),
                          stored_record(r.disk(0), place).get(stored_record::SAVE_COUNT, 4));

            EXPECT_TRUE(ok(host::flush_volume(other.unit)));
            const bool redundant = level == host::raid_level::raid1;
            EXPECT_EQ(bool(host::flush_volume(0)), redundant);
            EXPECT_TRUE(ok(host::flush_volume(0)));
            for (unsigned copy = 0; copy < 2 && redundant; copy++)
                EXPECT_TRUE(eventually([&] { return r.disk(copy).peek(0, 384) == data; })) << copy;
        }
}

TEST(FailedFlush, OfOneDiskLosesNothingThatTheOthersHold)
{
    for (const auto &[level, drives] : {std::pair{host::raid_level::raid1, 2u}, {host::raid_level::raid5, 3u}})
        for (unsigned failing = 0; failing < drives; failing++)
            for (unsigned pulled = 0; pulled < drives; pulled++) {
                if (pulled == failing)
                    continue;
                SCOPED_TRACE(testing::Message() << drives << " disks, " << failing << " fails, " << pulled << " goes");
                rig r({.disks = drives, .data_blocks = 1024});
                filled_volume volume({.level = level, .drives = first_drives(drives)});
                r.pull(0);  // the rebuild makes the parity trusted
                ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
                r.plug(0, r.disk(0));
                ASSERT_TRUE(reaches_state(0, VOL_OK));
                turn_drive_caches_on(r, drives);

                std::atomic<unsigned> flushes = 0;
                fail_flush(r.disk(failing), 0, flushes);
                volume.refill(2);
                EXPECT_GT(flushes, 0u);
                EXPECT_TRUE(volume_holds(0, 0, volume.data));
                ASSERT_TRUE(reaches_state(0, VOL_OK));
                r.pull(pulled);
                ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
                EXPECT_TRUE(volume_holds(0, 0, volume.data));
            }
}

// A disk that has all of its data leaves before it has passed that on, perhaps after a loss of power.
TEST(FailedFlush, FollowedByTheLossOfAnotherDiskServesNoOldDataUnasked)
{
    // Enough for a rebuild that lasts longer than the flush, whose save may wait behind it.
    constexpr u64 VOLUME_BLOCKS = 32768;
    for (const auto &[level, drives] : {std::pair{host::raid_level::raid1, 2u}, {host::raid_level::raid5, 3u}})
        for (const bool restarted : {false, true})
            for (const bool comes_back : {true, false}) {
                SCOPED_TRACE(testing::Message() << drives << " disks" << restarted << comes_back);
                rig r({.disks = drives, .data_blocks = VOLUME_BLOCKS});
                filled_volume volume({.level = level, .drives = first_drives(drives), .blocks = VOLUME_BLOCKS});
                r.pull(0);
                ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
                r.plug(0, r.disk(0));
                ASSERT_TRUE(reaches_state(0, VOL_OK));
                turn_drive_caches_on(r, drives);

                std::atomic<unsigned> flushes = 0;
                volume.data = random_blocks(VOLUME_BLOCKS, 2);
                ASSERT_TRUE(ok(host::write_blocks(0, 0, volume.data)));
                fail_flush(r.disk(1), 0, flushes, 2 * NS_PER_SECOND);
                EXPECT_TRUE(ok(host::flush_volume(0)));
                if (restarted)
                    r.restart();
                r.pull(0);
                ASSERT_TRUE(reaches_state(0, VOL_FAILED));
                r.disk(1).on_command({});

                if (comes_back) {
                    r.plug(0, r.disk(0));
                    msleep(60'000);
                }
                EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
                ASSERT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));
                ASSERT_TRUE(ok(host::rescan()));
                ASSERT_TRUE(reaches_state(0, comes_back ? VOL_OK : VOL_DEGRADED));
                EXPECT_TRUE(volume_holds(0, 0, volume.data) || !comes_back);

                // From here on the others have nothing that it might drop.
                if (!comes_back) {
                    (void)host::flush_volume(0);
                    ASSERT_TRUE(ok(host::write_blocks(0, 0, volume.data)));
                    flushes = 0;
                    fail_flush(r.disk(1), 0, flushes);
                    EXPECT_FALSE(host::flush_volume(0));
                }
            }
}

// Until the next disk in its bay has been rebuilt, that isn't taken for one that lacks only a few blocks.
TEST(FailedFlush, IsForgottenWithTheDisk)
{
    for (const bool replaced_while_off : {false, true}) {
        SCOPED_TRACE(replaced_while_off);
        rig r({.disks = 2, .data_blocks = 16384});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = 16384});
        turn_drive_caches_on(r, 2);
        std::atomic<unsigned> flushes = 0;
        fail_flush(r.disk(1), 0, flushes, 5 * NS_PER_SECOND);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}))));
        ASSERT_GT(flushes, 0u);

        if (replaced_while_off)
            r.unload();
        r.pull(1);
        ASSERT_TRUE(replaced_while_off || reaches_state(0, VOL_DEGRADED));
        machine::disk &successor = r.new_disk();
        successor.answer_late(NS_PER_SECOND);
        r.plug(1, successor);
        if (replaced_while_off)
            r.load();
        ASSERT_TRUE(reaches_state(0, VOL_REBUILDING));
        EXPECT_TRUE(ok(host::flush_volume(0))) << "the other disk has all of the data";
        r.pull(0);
        ASSERT_TRUE(reaches_state(0, VOL_FAILED));
        EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {}));
    }
}

// The parity of what it has dropped is wrong, and the scan has already been there.
TEST(FailedFlush, BeginsTheScanAnewIfTheParityIsNotTrustedYet)
{
    guarded_volume v(RAID5, {.blocks_per_drive = 65536});
    turn_drive_caches_on(v, v.shape.drives);
    v.set_surface_delay(1);
    const auto percent_scanned = [] {
        return host::bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply))
            .as<surface_status_reply>()
            .percent_initialised[0];
    };
    ASSERT_TRUE(eventually([&] { return percent_scanned() >= 20; }));
    ASSERT_LT(percent_scanned(), 100);
    ASSERT_TRUE(v.write(0, 64));
    std::atomic<unsigned> flushes = 0;
    fail_flush(v.in_bay(1), 0, flushes);
    EXPECT_FALSE(host::flush_volume(0));
    ASSERT_TRUE(eventually([&] { return percent_scanned() == 100; }));
    EXPECT_TRUE(v.is_redundant());
}

// The disks' caches go off for the move, and one has lost what it had in its own.
TEST(FailedFlush, BeforeAMoveIsToldToTheHost)
{
    for (const unsigned target : {0, 2}) {
        moving_rig r;
        host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}, .blocks = 1024});
        turn_drive_caches_on(r, 2);
        ASSERT_TRUE(ok(host::write_blocks(0, 0, random_blocks(384, 7))));
        host::flush_cache();
        save_the_record();  // the save that follows a first write flushes too
        std::atomic<unsigned> flushes = 0;
        fail_flush(r.disk(1), 0, flushes);
        host::change_volume(0, {.drives = std::vector{target, target + 1}, .strip_blocks = 64});
        EXPECT_GT(flushes, 0u);
        EXPECT_FALSE(host::flush_volume(0));
    }
}

// The disk has been replaced, and its record would bring its old volume back.
TEST(FailedFlush, OfADestroyedRecordDoesNotBringItBack)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    r.pull(1);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
    r.plug(1, r.new_disk());
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    turn_drive_caches_on(r, 1);
    r.plug(3, r.disk(1));
    ASSERT_TRUE(eventually([] { return host::identify_drive(3).has_value(); }));

    std::atomic<unsigned> flushes = 0;
    fail_flush(r.disk(1), 0, flushes);
    EXPECT_TRUE(ok(host::bmic_write(BMIC_CLEAR_CONFIG, bytes_of(clear_config_buffer{CLEAR_UNUSED_RECORDS, 3}))));
    EXPECT_GT(flushes, 0u);
    for (const u64 place : {stored_record::FIRST_COPY, stored_record::SECOND_COPY})
        EXPECT_TRUE(stored_record(r.disk(1), place).get(stored_record::VERSION, 2) == 0);
}

TEST(PassingDiskFaults, DoNotSwitchAWriteCacheOnAgainUnderTheHostsWrites)
{
    rig r({.disks = 1, .traits = {.settings_outlast_reset = false}});
    const unsigned unit = host::create_volume({.drives = {0}, .blocks = 1024});
    machine::disk &disk = r.disk(0);
    const unsigned resets_before = disk.resets();

    // The COMRESET that a garbled answer calls for leaves the disk with its cache on.
    std::atomic<bool> garbled = false;
    std::atomic<unsigned> writes = 0, cached_writes = 0;
    disk.on_command([&](const ata_command &command) {
        writes += command.is_write();
        cached_writes += command.is_write() && disk.write_cache_enabled();
        return fault{.kind = command.is_read() && !garbled.exchange(true) ? fault::garbled : fault::none};
    });
    bytes data(machine::SECTOR_BYTES);
    EXPECT_TRUE(ok(host::read_blocks(unit, 0, data)));
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, random_blocks(1, 1))));

    EXPECT_GT(disk.resets(), resets_before);
    EXPECT_GT(writes, 0u);
    EXPECT_EQ(cached_writes, 0u);
}

// After its reset the disk won't say who it is.
TEST(PassingDiskFaults, DoNotHaveADiskAskedWithoutEndWhileNobodyWaits)
{
    rig r({.disks = 2});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    std::atomic<bool> was_reset = false;
    std::atomic<unsigned> questions = 0;
    r.disk(0).on_command([&](const ata_command &command) {
        const bool asks = was_reset && command.opcode == machine::ata::IDENTIFY_DEVICE;
        questions += asks;
        const bool garbles = command.is_write() && !was_reset.exchange(true);
        return fault{asks ? fault::abort : garbles ? fault::garbled : fault::none};
    });
    EXPECT_TRUE(ok(host::write_blocks(mirror.unit, 0, random_blocks(1, 2))));
    msleep(10'000);
    EXPECT_GT(questions, 0u);
    EXPECT_LT(questions, 20u);
    r.disk(0).on_command(nullptr);
}

}  // namespace
}  // namespace tarvo::test
