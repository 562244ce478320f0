// A disk's counters and error log: on the disks, across restarts and bays, and in the host's hands.
#include "firmware/protocol/drive_records.h"
#include "host/boxes.h"
#include "tests/support/bay_watch.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Checks the counters and the error log that the controller keeps for each disk and saves in a
// block on the disks: what survives a restart or a move to another bay, what a spoiled block
// costs, and how the host reads, sets, saves and clears them. The helpers wrap the host's
// commands, while the tests also go to the disks directly to read that block, forge it or cut the
// power while it is written. Two copies matter throughout, as the live counters start from zero at
// a restart and the saved ones go on.
constexpr u64 MONITOR_BLOCK = 0x6200;
constexpr u64 MONITOR_BLOCKS = 47;
// Byte offsets within the saved block. The checksum at byte 0 covers bytes 4 to 23315, and the one
// at SECOND_CRC covers the extension from 23320 to 24023, which fits into 47 blocks, or 24064
// bytes.
constexpr size_t FIRST_ENTRY = 20, SECOND_CRC = 23316;

// Unwraps the reply, so it is meant for drives that do answer. Tests of refusals use monitor,
// which hands back the reply as it came.
monitor_reply counters(unsigned drive, monitor_copy copy = MONITOR_SAVED)
{
    return host::drive_counters(drive, copy).value();
}

long read_errors_logged(unsigned drive)
{
    return std::ranges::count(host::drive_errors(drive).log, SCSI_READ_10, &drive_error_entry::scsi_operation);
}

host::reply monitor(u8 drive, u8 copy, u8 subfunction)
{
    return host::bmic_read(BMIC_MON_PERF, sizeof(monitor_reply),
                           {.parameter = monitor_parameter(drive, copy, subfunction)});
}

host::reply clear(u8 opcode, u8 drive, std::string text = MONITOR_CLEARING_TEXT)
{
    return host::bmic_write(opcode, bytes(text.begin(), text.end()),
                            {.parameter = monitor_parameter(drive, 0, MONITOR_CLEAR)});
}

// Reads the saved counters, changes one and writes them all back, so that the others keep their
// values.
void set_rebuild_count(u8 drive, u16 count)
{
    monitor_reply values = counters(drive);
    values.rebuilds = count;
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_MP_VALUES, bytes_of(values), {.drive = drive})));
}

// Bit by bit, so that it owes nothing to the firmware's table.
u32 crc_of(const bytes &block, size_t first, size_t end)
{
    // The usual reflected CRC-32: it starts from all ones and is inverted at the end. The byte at
    // end is not included.
    u32 crc = ~0u;
    for (size_t i = first; i < end; i++) {
        crc ^= block[i];
        for (int bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

TEST(DriveHistory, SurvivesARestartAndFollowsItsDiskToAnotherBay)
{
    for (const machine::board board : ALL_BOARDS) {
        guarded_volume v(RAID5, {.server = {.kind = board}});
        const u64 bad_block = cause_read_error(v, 1);
        let_seconds_pass(61);
        const monitor_reply before = counters(1);
        const drive_error_log errors = host::drive_errors(1);
        ASSERT_NE(before.rd_errs_hard, 0u);
        // The position is kept as well as the block, because the log must come back with each
        // entry in its old place.
        const u32 entry = std::ranges::find(errors.log, SCSI_READ_10, &drive_error_entry::scsi_operation) - errors.log;
        ASSERT_EQ(errors.log[entry].block, bad_block);
        const auto has_the_history = [&](unsigned drive) {
            EXPECT_EQ(text_of(counters(drive).serial_number), v.disk(1).serial_number());
            EXPECT_EQ(counters(drive).rd_errs_hard, before.rd_errs_hard);
            EXPECT_GE(counters(drive).sectors_written, before.sectors_written);
            EXPECT_GT(host::drive_errors(drive).errors_logged, entry);
            EXPECT_EQ(host::drive_errors(drive).log[entry].block, bad_block);
        };

        v.reload();
        has_the_history(1);
        EXPECT_EQ(counters(1, MONITOR_LIVE).rd_errs_hard, 0u);
        EXPECT_EQ(counters(0).bus_faults + host::drive_errors(0).errors_logged, 0u) << "a healthy disk";

        v.pull(1);
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        // Sense key 5 with code 3A/00, medium not present: an empty bay has no history to show.
        EXPECT_EQ(monitor(1, MONITOR_SAVED, MONITOR_REPLY).sense_code(), 0x053A00u);
        // The old disk takes another bay before a new one takes its own, so the history has to
        // follow the disk while bay 1 starts afresh.
        v.plug(4, v.disk(1));
        let_seconds_pass(15);
        v.plug(1, v.new_disk());
        ASSERT_TRUE(v.reaches(VOL_OK));
        let_seconds_pass(30);
        has_the_history(4);
        EXPECT_EQ(counters(4).hot_plugs, 1u) << "counted after the last save";
        EXPECT_EQ(counters(1).rd_errs_hard, 0u);
        EXPECT_EQ(read_errors_logged(1), 0);

        // This move happens while the controller is unloaded, so it sees no hot plug and has to
        // find out at the start.
        v.unload();
        v.pull(4);
        v.plug(5, v.disk(1));
        v.load();
        has_the_history(5);
    }
}

TEST(DriveHistory, ABlockThatIsSpoiledOrUnknownIsIgnoredAndAForgedOneStaysWithinBounds)
{
    // A spoiled_byte of 0 means none. Byte 20000 lies under the first checksum and byte 24000
    // under the second. The second is not checked at version 114, nor the first at version 100,
    // where the counters are taken but not the log. The last case flips a signature byte at
    // version 100 because no checksum would catch it there.
    const struct {
        const char *what;
        u16 version;
        size_t spoiled_byte;
        bool taken, log_taken;
    } cases[] = {
        {"as written", 115, 0, true, true},
        {"torn", 115, 20000, false, false},
        {"torn extension", 115, 24000, false, false},
        {"from before the extension", 114, 24000, true, true},
        {"from before the CRC", 100, 20000, true, false},
        {"too old", 99, 0, false, false},
        {"too new", 200, 0, false, false},
        {"another signature", 100, 4, false, false},
    };
    rig r({.disks = 1});
    const filled_volume volume({.drives = {0}});
    // The two bytes differ, so a value stored in the wrong byte order would be noticed.
    set_rebuild_count(0, 0x0102);
    r.unload();
    const u64 at = metadata_block(r.disk(0), MONITOR_BLOCK);
    const bytes written = r.disk(0).peek(at, MONITOR_BLOCKS);
    ASSERT_EQ(load_be16(&written[FIRST_ENTRY + 126]), 0x0102);
    ASSERT_EQ(load_be32(&written[0]), crc_of(written, 4, SECOND_CRC));
    ASSERT_EQ(load_be32(&written[SECOND_CRC]), crc_of(written, SECOND_CRC + 4, 24024));

    for (const auto &each : cases) {
        SCOPED_TRACE(each.what);
        bytes block = written;
        store_be16(&block[12], each.version);
        store_be32(&block[FIRST_ENTRY + 164], UINT32_MAX);  // predictions: not counted
        block[FIRST_ENTRY + 169] = 0xFF;                    // the place of the next error
        store_be32(&block[FIRST_ENTRY + 172], 1000);
        // The checksum is renewed after the forging, so that the absurd values arrive in a block
        // that counts as valid. The bit is flipped only afterwards, as otherwise the checksum
        // would cover it. The extension is untouched so far and keeps its own checksum.
        store_be32(&block[0], crc_of(block, 4, SECOND_CRC));
        if (each.spoiled_byte)
            block[each.spoiled_byte] ^= 1;
        r.disk(0).poke(at, block);

        r.load();
        EXPECT_EQ(counters(0).rebuilds, each.taken ? 0x0102 : 0);
        const drive_error_log errors = host::drive_errors(0);
        EXPECT_EQ(errors.errors_logged >= 1000, each.log_taken);
        // The place must follow from the count and not from the forged 255, which is beyond the 64
        // entries: a count of 1000 gives 1000 % 64 = 40.
        EXPECT_EQ(errors.error_param_offset, errors.errors_logged % 64);
        let_seconds_pass(1);
        EXPECT_FALSE(r.logged("Predictive fail"));
        r.unload();
    }
}

TEST(DriveHistory, ACutDuringASaveCostsOnlyTheLatestCounts)
{
    for (unsigned victim = 0; victim < 2; victim++) {
        guarded_volume v(RAID1, {.seed = victim + 1});
        set_rebuild_count(1, 7);
        ASSERT_TRUE(ok(monitor(1, MONITOR_SAVED, MONITOR_SAVE)));
        set_rebuild_count(1, 8);

        const u64 at = metadata_block(v.disk(victim), MONITOR_BLOCK);
        v.disk(victim).on_command([&](const machine::ata_command &command) {
            // Three blocks of the 47 reach the disk before the power goes, which leaves a torn
            // block there.
            return command.is_write() && command.lba == at
                       ? machine::fault{.only_blocks = 3, .after = [&] { v.cut_power(); }}
                       : machine::fault{};
        });
        ASSERT_TRUE(v.run_until_power_cut([] { (void)monitor(1, MONITOR_SAVED, MONITOR_SAVE); }));
        v.disk(victim).on_command(nullptr);
        v.boot();
        // Each disk holds a copy and disk 0 is written first. If it is torn, disk 1 still has the
        // older 7; if disk 1 is torn, disk 0 already has the 8.
        EXPECT_EQ(counters(1).rebuilds, victim == 0 ? 7 : 8);
    }
}

TEST(DriveHistory, AClearedOneDoesNotComeBackFromASleepingSpare)
{
    guarded_volume v(RAID1, {.spares = 1});
    monitor_reply values = counters(0);
    // A long service and a rebuild count make the old record easy to recognise, and it would win
    // if the copies were chosen by length of service.
    values.service_minutes = 1000;
    values.rebuilds = 7;
    ASSERT_TRUE(ok(host::bmic_write(BMIC_SET_MP_VALUES, bytes_of(values), {.drive = 0})));
    ASSERT_TRUE(ok(monitor(0, MONITOR_SAVED, MONITOR_SAVE)));
    // The spare gets over two minutes without work to fall asleep, after the old record was saved
    // and before it is cleared.
    let_seconds_pass(130);

    ASSERT_TRUE(ok(clear(BMIC_MON_PERF, 0)));
    v.reload();
    EXPECT_EQ(counters(0).rebuilds, 0);
}

TEST(DriveHistory, ADiskWithoutSmartAnnouncesNoFailureHoweverOftenItIsCleared)
{
    rig r({.disks = 2, .data_blocks = 2048, .traits = {.has_smart = false}});
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
    for (int times = 0; times < 2; times++)
        EXPECT_TRUE(ok(clear(BMIC_MON_PERF, 0)));
    // Locating drive 1 changes what the bays show, so the wait below cannot be satisfied by a
    // state from before the clearings.
    host::locate_drive(1, 1);
    EXPECT_TRUE(bays_come_to_show(r, {ONLINE, ONLINE | LOCATE}, 0, 3));
}

TEST(DriveHistory, TheHostClearsItOnlyWithTheRightDriveSelectorAndText)
{
    guarded_volume v(RAID5);
    cause_read_error(v, 0);
    std::string wrong_text = MONITOR_CLEARING_TEXT;
    wrong_text.back() ^= 1;

    EXPECT_TRUE(is_refused(monitor(0, MONITOR_SAVED, 0)));
    EXPECT_TRUE(is_refused(monitor(0, 2, MONITOR_REPLY)));
    EXPECT_TRUE(is_refused(monitor(0, MONITOR_SAVED, MONITOR_ZERO_COUNTERS)));
    EXPECT_TRUE(is_refused(monitor(5, MONITOR_SAVED, MONITOR_REPLY)));
    EXPECT_TRUE(is_refused(clear(BMIC_MON_PERF, 5)));
    for (const u8 opcode : {BMIC_MON_PERF, BMIC_DRV_ERRLOG}) {
        EXPECT_TRUE(is_refused(clear(opcode, 0, wrong_text)));
        // The text must match in length too: 79 correct characters are not enough.
        EXPECT_TRUE(is_refused(clear(opcode, 0, wrong_text.substr(0, 79))));
    }
    for (const u8 opcode : {BMIC_MON_PERF, BMIC_DRV_ERRLOG, BMIC_SET_MP_VALUES, BMIC_MP_PARAM_CTL})
        for (const u8 drive : {32, 255})
            EXPECT_TRUE(is_refused(clear(opcode, drive)));
    ASSERT_NE(counters(0, MONITOR_LIVE).rd_errs_hard, 0u);

    EXPECT_TRUE(ok(monitor(0, MONITOR_LIVE, MONITOR_ZERO_COUNTERS)));
    // Zeroing empties the live copy and leaves the saved one, whereas clearing, below, empties the
    // saved one.
    EXPECT_EQ(counters(0, MONITOR_LIVE).rd_errs_hard, 0u);
    EXPECT_NE(counters(0).rd_errs_hard, 0u);

    // Each clearing is on the disks when it is answered.
    EXPECT_TRUE(ok(clear(BMIC_MON_PERF, 0)));
    v.restart();
    EXPECT_EQ(counters(0).rd_errs_hard, 0u);
    // A cleared record is filled in again rather than left blank, and the error log is cleared by
    // a command of its own.
    EXPECT_EQ(text_of(counters(0).fw_version), "TV01");
    EXPECT_NE(read_errors_logged(0), 0);
    EXPECT_TRUE(ok(clear(BMIC_DRV_ERRLOG, 0)));
    v.restart();
    EXPECT_EQ(read_errors_logged(0), 0);

    EXPECT_TRUE(ok(monitor(0, MONITOR_SAVED, MONITOR_ERASE)));
    // Erasing goes further than clearing and leaves zeros in all 47 blocks, header and checksums
    // included.
    EXPECT_EQ(v.disk(0).peek(metadata_block(v.disk(0), MONITOR_BLOCK), MONITOR_BLOCKS), bytes(MONITOR_BLOCKS * 512));
}

TEST(DriveHistory, CountersStopBelowAllOnesAndTheHostSetsOnlyItsOwnControlBits)
{
    guarded_volume v(RAID5);
    monitor_reply values = counters(0);
    values.rd_errs_hard = UINT32_MAX - 1;
    values.sectors_read = UINT64_MAX;
    ASSERT_TRUE(ok(host::bmic_write(BMIC_SET_MP_VALUES, bytes_of(values))));
    cause_read_error(v, 0);
    // One more error must neither raise the counter to all ones, the value of a field that is not
    // kept, nor wrap it to 0.
    EXPECT_EQ(counters(0).rd_errs_hard, UINT32_MAX - 1);
    EXPECT_EQ(counters(0).sectors_read, UINT64_MAX);
    EXPECT_EQ(counters(0, MONITOR_LIVE).field_12, UINT32_MAX);
    EXPECT_EQ(counters(0, MONITOR_LIVE).reserved_134, 0);

    for (const u8 fill : {0xFF, 0x00}) {
        ASSERT_TRUE(ok(host::bmic_write(BMIC_MP_PARAM_CTL, bytes(128, fill), {.parameter = MONITOR_CONTROL_WRITE})));
        const auto controls = host::bmic_read(BMIC_MP_PARAM_CTL, 128).as<monitor_controls>();
        // Writing all ones and then all zeros shows which bits are the host's: F988 and 0108
        // differ in F880, and the other bits stay as they are.
        EXPECT_EQ(controls.word[8], fill ? 0xF988 : 0x0108) << "sectors written";
        EXPECT_EQ(controls.word[19], fill ? 0xFA84 : 0x0A04) << "a field that is never kept";
    }
    EXPECT_TRUE(is_refused(host::bmic_read(BMIC_MP_PARAM_CTL, 128, {.parameter = 2})));
}

TEST(DriveHistory, APassSavesOnItsScheduleAndACommandThatWaitsForItHoldsUpNoRetry)
{
    guarded_volume v(RAID0);
    v.plug(2, v.new_disk());
    ASSERT_TRUE(eventually([] { return host::identify_drive(2).has_value(); }));
    let_seconds_pass(10);
    const filled_volume other({.drives = {2}});
    ASSERT_TRUE(ok(host::bmic_write(BMIC_SET_MP_DELAY, bytes{2, 0})));
    const auto status = host::bmic_read(BMIC_SENSE_MP_STATUS, 8).as<monitor_status_reply>();
    EXPECT_EQ(status.delay_minutes, 2);
    EXPECT_EQ(status.minutes_left, 2);

    // The pass hangs at the other volume's disk for ten seconds.
    std::atomic<u64> saving_since{0};
    v.disk(2).on_command([&](const machine::ata_command &command) {
        // A nonzero saving_since lets later saves through, so only the first one hangs.
        if (!command.is_write() || command.lba != metadata_block(v.disk(2), MONITOR_BLOCK) || saving_since)
            return machine::fault{};
        saving_since = clock_ns();
        return machine::fault{.delay_ns = 10 * NS_PER_SECOND};
    });
    let_seconds_pass(100);

    // The first error in a minute has the links of all disks checked, so get that over with before one hangs.
    const guarded_volume::place place = v.places_of(0).at(0);
    v.in_bay(place.bay).damage(place.block);
    EXPECT_FALSE(v.reads_back(0));
    // 100 of the 120 seconds have gone by, so nothing may be saved yet, and the save must follow
    // within the next 25.
    EXPECT_EQ(saving_since, 0u);
    ASSERT_TRUE(eventually([&] { return saving_since != 0; }, 25));

    // A read that fails is executed again, by the task in which the command waits. With redundancy the block would be
    // repaired, and a repair waits for every disk.
    v.in_bay(place.bay).answer_late(NS_PER_SECOND / 40);
    std::atomic<u64> answered_at{0};
    thread reader("reader", [&] {
        EXPECT_FALSE(v.reads_back(0));
        answered_at = clock_ns();
    });
    msleep(20);
    EXPECT_TRUE(ok(monitor(0, MONITOR_SAVED, MONITOR_REPLY)));
    // The command must have waited out the ten seconds, while the reader must be done in less than
    // nine. Together they show that the retry did not queue behind the waiting command.
    EXPECT_GT(clock_ns() - saving_since, 10 * NS_PER_SECOND);
    reader.join();
    EXPECT_LT(answered_at - saving_since, 9 * NS_PER_SECOND);
}

}  // namespace
}  // namespace tarvo::test
