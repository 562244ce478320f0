// An erase hits the disk that was meant, and says "complete" only when that disk is zero.
#include <atomic>
#include <cstring>

#include "firmware/protocol/bmic/fault_buffers.h"
#include "firmware/protocol/bmic/monitor_replies.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/drive_firmware.h"
#include "host/erase.h"
#include "machine/microcode.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/health_queries.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum erase_state;
using host::sense_erase;

// A mirror on the first two bays, which keeps the record of the erase, and two disks full of something.
struct erase_rig : rig {
    explicit erase_rig(rig_options options = {}) : rig(with_small_disks(options))
    {
        soil(disk(2));
        soil(disk(3));
    }

    static rig_options with_small_disks(rig_options options)
    {
        options.data_blocks = 1000;
        return options;
    }

    // A block in every write of the erase, and the last.
    static void soil(machine::disk &disk)
    {
        for (u64 block = 0; block < disk.blocks(); block += 200)
            disk.poke(block, bytes(BLOCK_BYTES, 0x5A));
        disk.poke(disk.blocks() - 1, bytes(BLOCK_BYTES, 0x5A));
    }

    filled_volume volume{{.level = host::raid_level::raid1, .drives = {0, 1}}};
};

bool is_zero(const machine::disk &disk, u64 blocks = 0)
{
    static const bytes zeros(256 * BLOCK_BYTES);
    const u64 end = blocks ? blocks : disk.blocks();
    for (u64 block = 0; block < end; block += 256) {
        const bytes data = disk.peek(block, std::min<u64>(256, end - block));
        if (memcmp(data.data(), zeros.data(), data.size()) != 0)
            return false;
    }
    return true;
}

bool is_untouched(const machine::disk &disk)
{
    for (u64 block = 0; block < disk.blocks(); block += 200)
        if (disk.peek(block)[0] != 0x5A)
            return false;
    return true;
}

[[nodiscard]] bool reaches(unsigned drive, erase_state state, double seconds = 200)
{
    return eventually([=] { return sense_erase(drive).state() == state; }, seconds);
}

[[nodiscard]] bool passes_percent(unsigned drive, unsigned percent)
{
    return eventually([=] { return sense_erase(drive).percent() >= percent; }, 60);
}

bool is_offline(unsigned drive)
{
    return drive_identity(drive).extra_flags & IDP_OFFLINE_FOR_ERASE;
}

TEST(Erase, LeavesNothingButZerosAndKeepsItSoUntilTheHostClearsIt)
{
    for (const machine::board board : ALL_BOARDS) {
        erase_rig r({.server = {.kind = board}});
        const u64 start = clock_ns();
        ASSERT_TRUE(ok(host::start_erase(2)));
        ASSERT_TRUE(reaches(2, complete));
        EXPECT_NEAR(clock_ns() - start, 260 * 0.02 * NS_PER_SECOND, 1.0 * NS_PER_SECOND) << "128 KiB every two ticks";

        // Both commands would write to the erased disk's metadata area.
        (void)host::bmic_write(BMIC_MP_PARAM_CTL, bytes(128), {.parameter = monitor_parameter(2, 0, 0, 1)});
        EXPECT_FALSE(host::write_package(2, machine::make_microcode("TV02", 1)));
        r.restart();
        EXPECT_TRUE(is_zero(r.disk(2)));
        EXPECT_EQ(sense_erase(2).bits, 100 << 8 | 3);
        EXPECT_TRUE(is_offline(2));
        EXPECT_TRUE(is_untouched(r.disk(3)));
        EXPECT_TRUE(r.volume.is_whole());

        EXPECT_TRUE(ok(host::stop_or_clear_erase(2)));
        EXPECT_FALSE(is_offline(2));
        r.restart();
        EXPECT_EQ(sense_erase(2).state(), none);
    }
}

TEST(Erase, MakesItsPassesWithoutAnyVolumeAndCanFailTheDriveAfterwards)
{
    rig r({.disks = 1, .data_blocks = 1000});
    erase_rig::soil(r.disk(0));
    unsigned passes = 0;
    r.disk(0).on_command([&](const machine::ata_command &command) {
        passes += command.is_write() && command.lba == 0;
        return machine::fault{};
    });
    ASSERT_TRUE(ok(host::start_erase(0, erase_word{erase_word::FAIL_DRIVE_AFTERWARDS}.with_pattern(3))));
    ASSERT_TRUE(eventually([&] { return passes == 2; }));
    EXPECT_NEAR(sense_erase(0).percent(), 34, 1);
    ASSERT_TRUE(reaches(0, complete));
    EXPECT_EQ(passes, 3u);
    EXPECT_EQ(drive_identity(0).last_failure_reason, 131);
    EXPECT_TRUE(contains(r.console("test unfail_drive 0"), "Finished adding D000"));
    EXPECT_TRUE(is_offline(0)) << "it is still reported as erased";
    r.cut_power();
    EXPECT_TRUE(is_zero(r.disk(0)));
}

TEST(Erase, GoesOnAfterPowerCutsAndSkipsNothingThatTheCacheHasLost)
{
    for (const u64 seed : seeds(3)) {
        erase_rig r({.seed = seed});
        ASSERT_TRUE(ok(host::start_erase(2)));
        const u64 shift = seed % 4;  // the erase mustn't end before the last cut
        for (const unsigned percent : {20 + shift, 55 + shift, 90 + shift}) {
            ASSERT_TRUE(passes_percent(2, percent));
            ASSERT_TRUE(r.disk(2).write_cache_enabled());

            // Any save of the record takes the progress along.
            ASSERT_TRUE(ok(host::bmic_write(BMIC_SET_MP_DELAY, bytes{60, 0})));
            r.restart();
            EXPECT_GE(sense_erase(2).percent() + 2, percent);
        }
        ASSERT_TRUE(reaches(2, complete));
        r.cut_power();
        EXPECT_TRUE(is_zero(r.disk(2)));
    }
}

// An erase may take days, and the first scan is what makes a new volume redundant.
TEST(Erase, LetsVolumesBeScannedMeanwhile)
{
    erase_rig r;
    r.disk(2).answer_late(NS_PER_SECOND / 2);
    ASSERT_TRUE(ok(host::start_erase(2)));
    const auto scanned = [] {
        return host::bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply))
            .as<surface_status_reply>()
            .pass_count[0];
    };
    EXPECT_TRUE(eventually([&] { return scanned() != 0; }, 100));
    EXPECT_EQ(sense_erase(2).state(), running);
}

TEST(Erase, WritesAgainWhatTheCacheMayHaveLostInAReset)
{
    erase_rig r;
    constexpr u64 UNFLUSHED = 2048;  // the next write is in the same percent
    std::atomic<bool> lost = false;
    r.disk(2).on_command([&](const machine::ata_command &command) {
        const bool hangs = command.is_write() && command.touches(UNFLUSHED + 256) && !lost.exchange(true);
        return machine::fault{hangs ? machine::fault::lost : machine::fault::none};
    });
    ASSERT_TRUE(ok(host::start_erase(2)));
    ASSERT_TRUE(eventually([&] { return lost.load(); }));
    r.disk(2).poke(UNFLUSHED, bytes(BLOCK_BYTES, 0x5A));
    ASSERT_TRUE(reaches(2, complete, 400));
    EXPECT_TRUE(is_zero(r.disk(2)));
}

TEST(Erase, KeepsAllOthersFromChangingItsDiskUntilItIsCleared)
{
    erase_rig r;
    const bytes data(BLOCK_BYTES, 0x5A);
    const auto pass_through = [](bytes cdb, size_t in, bytes out = {}) {
        return host::ciss(host::drive_lun(2), {std::move(cdb), in, std::move(out)});
    };
    const auto ata = [&](u8 opcode) {  // on block 9, and as if it sent data to the host
        return pass_through({SCSI_ATA_PASS_THROUGH_16, 9, 0x0A, 0, 0x55, 0, 1, 0, 9, 0, 0, 0, 0, 0x40, opcode, 0}, 512);
    };
    const std::function<host::reply()> changes[] = {
        [&] {
            return pass_through({SCSI_WRITE_10, 0, 0, 0, 0, 7, 0, 0, 1, 0}, 0, data);
        },
        [&] {
            return host::ciss(host::CONTROLLER_LUN,
                              {.cdb = {SCSI_BMIC_DATA_OUT, 0x82, 0, 0, 0, 8, BMIC_WRITE, 0, 1, 0}, .out = data});
        },
        [&] { return ata(machine::ata::WRITE_UNCORRECTABLE_EXT); },
        [&] { return host::bmic_write(BMIC_MARK_BAD_SECTOR, bytes_of(mark_bad_buffer{.drive = 2, .pblock = 10})); },
    };
    ASSERT_TRUE(ok(host::start_erase(2)));
    ASSERT_TRUE(passes_percent(2, 5));
    for (const erase_state state : {running, complete}) {
        ASSERT_TRUE(reaches(2, state));
        for (const auto &change : changes)
            EXPECT_FALSE(change()) << &change - changes;
        EXPECT_EQ(result_of({12, 2}).error, 0) << "the link test writes to all metadata areas";
        EXPECT_TRUE(same_blocks(pass_through({SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 512).data, bytes(512)));
        EXPECT_TRUE(ok(ata(machine::ata::IDENTIFY_DEVICE)));
    }
    EXPECT_TRUE(is_zero(r.disk(2)));
    EXPECT_FALSE(r.disk(2).is_damaged(0, r.disk(2).blocks()));

    ASSERT_TRUE(ok(host::stop_or_clear_erase(2)));
    for (const auto &change : changes)
        EXPECT_TRUE(ok(change())) << &change - changes;
}

TEST(Erase, CanBeStoppedAndFailsOnADiskThatCannotBeWrittenOrFlushed)
{
    erase_rig r;
    ASSERT_TRUE(ok(host::start_erase(2)));
    ASSERT_TRUE(passes_percent(2, 10));
    ASSERT_TRUE(ok(host::stop_or_clear_erase(2)));
    let_seconds_pass(10);
    EXPECT_EQ(sense_erase(2).bits, 101 << 8 | 5);
    EXPECT_FALSE(is_offline(2));
    EXPECT_EQ(r.disk(2).peek(r.disk(2).blocks() - 1)[0], 0x5A);

    for (const unsigned drive : {2, 3}) {
        r.disk(drive).on_command([=](const machine::ata_command &command) {
            const bool fails = drive == 2 ? command.is_write() && command.touches(5000)
                                          : command.opcode == machine::ata::FLUSH_CACHE_EXT;
            return machine::fault{fails ? machine::fault::abort : machine::fault::none};
        });
        ASSERT_TRUE(ok(host::start_erase(drive)));
        EXPECT_TRUE(reaches(drive, failed)) << drive;
    }
    EXPECT_FALSE(r.logged("erase complete"));
}

TEST(Erase, RefusesMembersSparesInUseAndMalformedRequestsAndSpoilsNoIdleSparesRecord)
{
    guarded_volume v(RAID1, {.spares = 2});
    v.pull(1);
    ASSERT_TRUE(v.reaches_state_with_spare());
    const unsigned active = v.info().active_spares.at(0), idle = 5 - active;
    for (const unsigned drive : {0u, 1u, active, 5u})
        EXPECT_TRUE(is_refused(host::start_erase(drive))) << drive;
    EXPECT_TRUE(contains(v.console("test erase pattern=1 pdrive=0"), "not allowed to configured drive"));
    EXPECT_TRUE(contains(v.console("test erase pattern=1 unit=0"), "not supported"));
    EXPECT_TRUE(is_refused(host::start_erase(idle, erase_word{}.with_pattern(ERASE_PATTERN_SANITIZE))));
    EXPECT_TRUE(v.wait_for_log("does not support crypto erase sanitize"));

    const std::function<void(erase_buffer &)> forgeries[] = {
        [](erase_buffer &it) { it.header.drive_count = 33; },
        [](erase_buffer &it) { it.header.unit_count = 65; },
        [](erase_buffer &it) { it.header.drives_offset = UINT32_MAX - 1; },
        [](erase_buffer &it) { it.header.units_offset = 94; },
        [](erase_buffer &it) { it.units[0] = 1; },
    };
    for (const auto &forge : forgeries) {
        erase_buffer request;
        request.drives[idle] = 1;
        forge(request);
        EXPECT_TRUE(is_refused(host::bmic_write(BMIC_ERASE, bytes_of(request))));
    }
    EXPECT_EQ(sense_erase(idle).state(), none);

    erase_buffer both;
    both.drives[0] = both.drives[idle] = 1;
    v.disk(idle).poke(1023, bytes(BLOCK_BYTES, 0x5A));
    EXPECT_TRUE(is_refused(host::bmic_write(BMIC_ERASE, bytes_of(both)))) << "the later success hides nothing";
    ASSERT_TRUE(reaches(idle, complete));
    EXPECT_TRUE(is_zero(v.disk(idle), 1024));
    EXPECT_FALSE(is_zero(v.disk(idle)));
    EXPECT_TRUE(v.reads_back());
    EXPECT_TRUE(v.is_redundant());

    host::delete_volume(0);
    EXPECT_EQ(sense_erase(idle).state(), none) << "its metadata area was kept";
}

// Instead of the failed one.
void replace_good_disk(rig &r)
{
    r.unload();
    r.pull(3);
    r.pull(5);
    r.plug(3, r.new_disk());
    r.load();
}

TEST(Erase, ThatIsStoppedInAnAbnormalStateStaysStopped)
{
    erase_rig r({.disks = 6});
    const filled_volume parity({.level = host::raid_level::raid5, .drives = {3, 4, 5}});
    host::fail_drive(5);
    ASSERT_TRUE(ok(host::start_erase(2)));
    ASSERT_TRUE(passes_percent(2, 5));

    replace_good_disk(r);
    ASSERT_EQ(host::find_volume(parity.unit)->state, VOL_WRONG_REPLACE);
    EXPECT_TRUE(sense_erase(2).is_under_way());

    // The copies are revised, also on a disk that comes in now.
    r.pull(4);
    let_seconds_pass(2);
    r.plug(4, r.disk(4));
    let_seconds_pass(15);
    ASSERT_TRUE(ok(host::stop_or_clear_erase(2)));

    r.unload();
    r.pull(3);
    r.plug(3, r.disk(3));
    r.load();
    EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
    let_seconds_pass(10);
    EXPECT_EQ(sense_erase(2).state(), aborted);
    EXPECT_EQ(r.disk(2).peek(r.disk(2).blocks() - 1)[0], 0x5A);
}

// Stopping an erase asks for a save, which has to wait while the state is abnormal.
TEST(Erase, ThatIsStoppedInAnAbnormalStateSavesNothingElseThoughADiskFailsThen)
{
    erase_rig r({.disks = 6});
    const filled_volume parity({.level = host::raid_level::raid5, .drives = {3, 4, 5}});
    turn_drive_caches_on(r, 6);
    host::fail_drive(5);
    ASSERT_TRUE(ok(host::start_erase(2)));
    replace_good_disk(r);
    ASSERT_EQ(host::find_volume(parity.unit)->state, VOL_WRONG_REPLACE);

    const auto saves = [&] { return stored_record(r.disk(4)).get(stored_record::SAVE_COUNT, 4); };
    const u64 before = saves();
    r.disk(1).on_command([](const machine::ata_command &command) {
        const bool flushes = command.opcode == machine::ata::FLUSH_CACHE_EXT;
        return machine::fault{flushes ? machine::fault::abort : machine::fault::none};
    });
    ASSERT_TRUE(ok(host::stop_or_clear_erase(2)));
    EXPECT_TRUE(r.logged("Fail device: D001"));
    EXPECT_EQ(saves(), before);
}

TEST(Erase, NeitherTouchesAnotherDiskThatTakesTheBayNorCallsItErased)
{
    enum { while_running, while_events_are_held, while_off };
    for (const int when : {while_running, while_events_are_held, while_off}) {
        for (const bool finished : {false, true}) {
            SCOPED_TRACE(testing::Message() << when << (finished ? " finished" : " under way"));
            erase_rig r;
            ASSERT_TRUE(ok(host::start_erase(2)));
            ASSERT_TRUE(finished ? reaches(2, complete) : passes_percent(2, 5));
            msleep(100);
            if (when == while_off)
                r.unload();
            if (when == while_events_are_held) {
                ASSERT_TRUE(ok(host::bmic_read(BMIC_BKGND_DISABLE, 0, {.parameter = 1})));
            }
            r.pull(2);
            r.pull(3);
            let_seconds_pass(1);
            r.plug(2, r.disk(3));
            let_seconds_pass(15);
            if (when == while_off)
                r.load();
            if (when == while_events_are_held) {
                ASSERT_TRUE(ok(host::bmic_read(BMIC_BKGND_ENABLE, 0)));
            }

            for (int start = 0; start < 2; start++) {
                let_seconds_pass(2);
                EXPECT_TRUE(sense_erase(2).state() == none || sense_erase(2).state() == failed);
                EXPECT_FALSE(is_offline(2));
                EXPECT_TRUE(is_untouched(r.disk(3)));
                r.restart();
            }
        }
    }
}

// A command that changes disks waits for the host's others first.
TEST(Erase, SparesADiskThatIsPluggedInWhileItsCommandWaitsAndSoDoesANewVolume)
{
    for (const bool new_volume : {false, true}) {
        SCOPED_TRACE(new_volume ? "a new volume" : "an erase");
        erase_rig r;
        for (unsigned bay : {0, 1}) {
            r.disk(bay).on_command([](const machine::ata_command &command) {
                return machine::fault{.delay_ns = command.is_read() && command.lba == 0 ? 18 * NS_PER_SECOND : 0};
            });
        }
        thread reader("reader", [] {
            bytes block(BLOCK_BYTES);
            EXPECT_TRUE(ok(host::read_blocks(0, 0, block)));
        });
        msleep(100);
        thread other("other", [=] {
            if (new_volume)
                EXPECT_THROW(host::create_volume({.drives = {2}}), host::configuration_refused);
            else
                EXPECT_TRUE(is_refused(host::start_erase(2)));
        });
        msleep(100);
        r.pull(2);
        r.pull(3);
        let_seconds_pass(1);
        r.plug(2, r.disk(3));
        other.join();
        reader.join();
        let_seconds_pass(10);
        EXPECT_TRUE(is_untouched(r.disk(3)));
    }
}

TEST(Erase, SparesAMemberThatMovesIntoItsBayAndEndsWhenItsDiskJoinsAVolume)
{
    erase_rig r;
    ASSERT_TRUE(ok(host::start_erase(2)));
    ASSERT_TRUE(ok(host::start_erase(3)));
    ASSERT_TRUE(passes_percent(3, 1));
    const filled_volume newer({.drives = {3}});
    EXPECT_EQ(sense_erase(3).state(), none);

    r.unload();
    r.pull(1);
    r.pull(2);
    r.plug(2, r.disk(1));
    r.plug(1, r.disk(2));
    r.load();
    let_seconds_pass(10);
    EXPECT_EQ(sense_erase(2).state(), none);
    EXPECT_EQ(sense_erase(1).state(), complete) << "the erase has moved with its disk";
    EXPECT_TRUE(is_zero(r.disk(2)));
    EXPECT_TRUE(newer.is_whole());
    r.pull(0);
    ASSERT_TRUE(reaches_state(r.volume.unit, VOL_DEGRADED));
    EXPECT_TRUE(r.volume.is_whole(VOL_DEGRADED));
}

}  // namespace
}  // namespace tarvo::test
