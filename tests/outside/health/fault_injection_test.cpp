// Faults that the host asks for.
#include "firmware/protocol/bmic/fault_buffers.h"
#include "firmware/records/requests/physical_request.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Has the controller make up faults and bad sectors at the host's request, and checks that they
// come on time and cost no data. inject sends a schedule, with the seconds to the first fault, the
// interval, the kind and a bitmap of drives, and an empty one ends it; mark spoils a single
// sector. The tests judge by resets, log lines, the commands that a disk receives and the volume's
// contents. A failed assertion within inject ends only inject and not the test that called it.
void inject(const inject_faults_buffer &faults)
{
    ASSERT_TRUE(ok(host::bmic_write(BMIC_INJECT_FAULTS, bytes_of(faults))));
}

// The byte of the command that elsewhere names the drive carries flags here, as the drive is in
// the buffer. A smaller length sends only the start of the buffer.
host::reply mark(const mark_bad_buffer &what, u8 cdb_byte_2 = 0, size_t length = sizeof(mark_bad_buffer))
{
    return host::bmic_write(BMIC_MARK_BAD_SECTOR, bytes_of(what).first(length), {.drive = cdb_byte_2});
}

TEST(FaultInjection, EachKindFiresOnScheduleAndAVolumeUnderLoadLosesNothing)
{
    const struct {
        injected_fault kind;
        const char *trace;  // a line of the log; without one, the disk is reset
    } kinds[] = {
        {INJECT_PORT_RESET},
        {INJECT_DEVICE_RESET},
        {INJECT_UNIT_RESET},
        {INJECT_NEXUS_RESET},
        {INJECT_ABORT_TASK_SET},
        {INJECT_ABORT_TASK, "FAILED: PAL_API AbortTask D001"},
        {INJECT_QUERY_TASK, "FAILED: PAL_API QueryTask D001"},
        {INJECT_QUERY_TASK_SET, "FAILED: PAL_API QueryTaskSet D001"},
        {INJECT_CLEAR_TASK_SET, "FAILED: PAL_API ClearTaskSet D001"},
        {INJECT_BAD_BLOCKS, "mark_bad_permanently: D001"},
    };
    for (const machine::board board : ALL_BOARDS) {
        guarded_volume v(RAID5, {.seed = unsigned(board), .server = {.kind = board}});
        v.disk(1).answer_late(NS_PER_SECOND / 5);  // so that it always has a command to abort
        v.start_load();
        for (const auto &each : kinds) {
            SCOPED_TRACE(each.kind);
            v.clear_log();
            const unsigned earlier_resets = v.disk(1).resets();
            const auto traces = [&] {
                return each.trace ? times_logged(v, each.trace) : v.disk(1).resets() - earlier_resets;
            };
            v.hurry_load(100000);
            // The first fault is due after 3 seconds and the interval of 2 is raised to 5, so
            // drive 1 is hit at about 3 and 8 seconds. The counts are taken in between, at 1.9,
            // 4.9, 6.9 and 9.9 seconds.
            inject({3, 2, 0, each.kind, 1, {0b10}});
            msleep(1900);
            EXPECT_EQ(traces(), 0u);
            msleep(3000);
            const unsigned after_first = traces();
            EXPECT_NE(after_first, 0u);
            msleep(2000);
            EXPECT_EQ(traces(), after_first) << "the interval is five seconds at least";
            msleep(3000);
            const unsigned after_second = traces();
            EXPECT_GT(after_second, after_first);
            inject({});
            // Six seconds are longer than the interval, so a schedule that was still running would
            // show itself.
            msleep(6000);
            EXPECT_EQ(traces(), after_second);
        }
        v.stop_load();
        v.disk(1).answer_late(0);
        EXPECT_EQ(v.info().state, VOL_OK);
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(FaultInjection, AnErrorGoesToTheNextCommandOfEachSelectedDriveAfterEachFiring)
{
    guarded_volume v(RAID0);
    unsigned reads[2] = {};
    for (unsigned drive : {0, 1})
        v.on_data_command(v.disk(drive), [&, drive](const machine::ata_command &, unsigned) {
            reads[drive]++;
            return machine::fault{};
        });
    let_seconds_pass(1);
    inject({2, 5, 0, INJECT_COMMAND_ERROR, 0, {0b10}, {}, IOP_PARITY_ERROR});

    // The looks come at 0, 3, 4 and 8 seconds and the firings at 2 and 7. After each firing the
    // next read of drive 1 fails once and is sent again, which makes two, while drive 0 always
    // sees one.
    for (const auto &[seconds, sent] : {std::pair{0, 1u}, {3, 2}, {1, 1}, {4, 2}}) {
        let_seconds_pass(seconds);
        EXPECT_TRUE(v.reads_back(0, 2 * v.STRIP));
        EXPECT_EQ(std::exchange(reads[0], 0), 1u);
        EXPECT_EQ(std::exchange(reads[1], 0), sent);
    }
}

TEST(FaultInjection, NoErrorThatTheHostMakesUpStopsTheControllerOrCostsData)
{
    std::vector<inject_faults_buffer> errors;
    for (const u8 code : {0x00, 0x02, 0x0A, 0x0B, 0x0E, 0x10, 0x12, 0x17, 0x22, 0x27, 0x30, 0x31, 0x77, 0xFF})
        errors.push_back({.iop_error = code});
    for (const u8 status : {0x00, 0x08, 0x18, 0x28})
        errors.push_back({.iop_error = IOP_SCSI_STATUS, .iop_scsi_status = status});
    for (u8 key = 0; key < 16; key++)
        errors.push_back({.iop_error = IOP_SCSI_STATUS,
                          .iop_scsi_status = SCSI_STATUS_CHECK_CONDITION,
                          .iop_sense_key = key,
                          .iop_sense_code = 0x11,
                          .iop_sense_byte_0 = 0xF0,
                          .iop_info_dword = 0xFFFFFF7F});

    guarded_volume v(RAID5);
    v.start_load();
    // The list holds only what differs; the schedule is added here, one second ahead and for drive
    // 1 alone.
    for (inject_faults_buffer &error : errors) {
        SCOPED_TRACE(&error - errors.data());
        error.time_to_first_error = 1;
        error.error_types = INJECT_COMMAND_ERROR;
        error.drive_bitmap[0] = 0b10;
        inject(error);
        let_seconds_pass(1);
        v.run_load(20);
        inject({});
        // Some errors may cost drive 1 its place. Plugging the same disk in again restores the
        // volume, so that each error meets a complete one.
        if (v.info().state != VOL_OK) {
            v.pull(1);
            let_seconds_pass(2);
            v.plug(1, v.disk(1));
            ASSERT_TRUE(v.reaches(VOL_OK));
        }
    }
    v.stop_load();
    EXPECT_TRUE(v.reads_back());
}

TEST(FaultInjection, TheTwoFlagsStopTheControllerUntilTheMachineIsReset)
{
    for (const u32 flag : {INJECT_LOCKUP, INJECT_HANG}) {
        guarded_volume v(RAID1);
        // Flushed while the controller still runs, because the volume is compared after it has
        // stopped and been started again.
        ASSERT_TRUE(ok(host::flush_volume(0)));
        v.expect_lockup();
        inject({.time_to_first_error = 1, .fault_flags = flag});
        let_seconds_pass(2);
        // A lockup leaves its code in the log, and a hang leaves none.
        EXPECT_EQ(v.logged("code=0xE2"), flag == INJECT_LOCKUP);

        std::atomic<bool> answered{false};
        thread reset_button("reset", [&] {
            let_seconds_pass(2);
            v.cut_power();
        });
        // The command cannot return by itself, so the other thread cuts the power two seconds
        // later to get this one out of it.
        v.run_until_power_cut([&] { answered = bool(host::bmic_read(BMIC_PMS_STOP, 0)); });
        reset_button.join();
        EXPECT_FALSE(answered);
        v.boot();
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(FaultInjection, AMarkedSectorIsRepairedAndOneThatDoesNotExistIsRefused)
{
    guarded_volume v(RAID5);
    const auto [drive, block] = v.places_of(100).at(0);
    const u64 end = v.disk(drive).blocks();
    const u8 there = drive;

    // Refused in turn are a drive number out of range, an empty bay, a 25 where 24 is still
    // accepted below, the first block past the end, a long block number beyond the disk, and a
    // buffer of 7 bytes.
    EXPECT_TRUE(is_refused(mark({32, 1, 0, block})));
    EXPECT_TRUE(is_refused(mark({5, 1, 0, block})));
    EXPECT_TRUE(is_refused(mark({there, 25, 1000, block})));
    EXPECT_TRUE(is_refused(mark({there, 1, 0, end})));
    EXPECT_TRUE(is_refused(mark({there, 1, 0, block + (1ull << 32)}, MARK_BAD_LONG_BLOCK)));
    EXPECT_TRUE(is_refused(mark({there, 1, 0, block}, 0, 7)));
    EXPECT_FALSE(v.disk(drive).is_damaged(0, end));

    // Without the flag for long block numbers the upper half is ignored, so this spoils the
    // intended block.
    EXPECT_TRUE(ok(mark({there, 24, 1000, block + (1ull << 32)})));
    EXPECT_TRUE(v.disk(drive).is_damaged(block));
    // The read gets the block from the other disks and writes it back, which removes the damage.
    EXPECT_TRUE(v.reads_back(100));
    EXPECT_FALSE(v.disk(drive).is_damaged(0, end));
    EXPECT_EQ(host::drive_counters(drive)->marked_bad_blocks, 1u);
    EXPECT_TRUE(v.is_redundant());
}

}  // namespace
}  // namespace tarvo::test
