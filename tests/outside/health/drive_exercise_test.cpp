// The tests that go with a drive's blinking.
#include <set>

#include "firmware/protocol/bmic/blink_record.h"
#include "firmware/protocol/failure_reason.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Runs the disk tests that the host can ask for along with blinking LEDs, and checks what they do
// to simulated disks. blink sends a time in tenths of a second and one wish byte per drive, in
// drive order, and cuts the record off ahead of its drive field. The tests hook into the commands
// that reach each disk to record, delay or fail them, and then judge by the places visited, by the
// volume's contents and redundancy, or by why a drive was failed.
void blink(u32 tenths, std::initializer_list<u8> wishes)
{
    blink_record request{.duration = tenths};
    std::ranges::copy(wishes, request.basic_map);
    ASSERT_TRUE(ok(host::bmic_write(BMIC_BLINK_DRIVE_LEDS, bytes_of(request).first(offsetof(blink_record, drive)))));
}

TEST(DriveExercise, ReadTestsVisitTheirPlacesAndEndWithTheBlinking)
{
    for (const machine::board board : ALL_BOARDS) {
        guarded_volume v(RAID5, {.server = {.kind = board}});
        const u64 blocks = v.disk(0).blocks();
        // Sets, so that many visits to one place count once and the comparisons below are about
        // places alone.
        std::set<u64> verified[4];
        std::atomic<u64> last_ns{0};
        for (unsigned drive = 0; drive < 4; drive++) {
            v.disk(drive).answer_late(NS_PER_SECOND / 50);
            v.disk(drive).on_command([&, drive](const machine::ata_command &command) {
                if (command.opcode == machine::ata::READ_VERIFY_EXT) {
                    verified[drive].insert(command.lba);
                    last_ns = clock_ns();
                }
                return machine::fault{};
            });
        }
        let_seconds_pass(2);

        const u64 start = clock_ns();
        blink(10, {BLINK_TEST_READ_ENDS | BLINK_TEST_READ_THIRDS, BLINK_TEST_READ_THIRDS, BLINK_TEST_READ_ENDS,
                   BLINK_LOCATE});
        let_seconds_pass(3);
        // Ten tenths of a second were asked for and three seconds have passed, so the tests must
        // neither stop early nor outlast the blinking by more than 100 ms.
        EXPECT_NEAR(last_ns - start, NS_PER_SECOND, NS_PER_SECOND / 10);
        EXPECT_GT(verified[0].size(), 20u);
        EXPECT_LT(*verified[0].rbegin(), blocks);
        // Either flag alone keeps to a single place, block 0 or the block at one third, while both
        // together spread over drive 0.
        EXPECT_EQ(verified[1], (std::set<u64>{blocks / 3}));
        EXPECT_EQ(verified[2], (std::set<u64>{0}));
        EXPECT_TRUE(verified[3].empty());
    }
}

TEST(DriveExercise, TheWriteTestChangesNoByteOfAnyLevelUnderLoad)
{
    for (const layout &shape : {RAID0, RAID1, RAID10, TRIPLE_MIRROR, RAID5}) {
        for (const u64 seed : seeds(2)) {
            SCOPED_TRACE(shape.name);

            // The disks are so small that the host and the test, which leaves out the last 256 blocks, keep meeting.
            guarded_volume v(shape, {.seed = seed, .blocks_per_drive = 272});
            for (unsigned drive = 0; drive < shape.drives; drive++)
                v.on_data_command(v.disk(drive), [](const machine::ata_command &, unsigned number) {
                    // Commands 0, 1, 2 and 3 take 0, 7, 14 and 5 ms, so that neighbours can
                    // overtake each other.
                    return machine::fault{.delay_ns = number * 7 % 16 * NS_PER_SECOND / 1000};
                });
            blink(100, {BLINK_TESTS, BLINK_TESTS, BLINK_TEST_REWRITE, BLINK_TEST_REWRITE});
            for (u64 block = 0; block < 100; block++) {
                ASSERT_TRUE(v.write(block % 2 * v.STRIP, v.STRIP));
                msleep(v.pick(40));
                ASSERT_TRUE(v.reads_back(0, 2 * v.STRIP));
            }
            v.start_load();
            v.run_load(100);
            v.stop_load();
            blink(0, {});
            EXPECT_TRUE(v.reads_back());
            // A level with as many data drives as drives has no redundancy to check.
            EXPECT_TRUE(shape.drives == shape.data_drives || v.is_redundant());
        }
    }
}

TEST(DriveExercise, ADriveThatCannotWriteBackIsFailedAndOneOfNoVolumeIsNotWritten)
{
    guarded_volume v(RAID1, {.spares = 1});
    unsigned spare_writes = 0;
    v.on_data_command(v.disk(2), [&](const machine::ata_command &command, unsigned) {
        spare_writes += command.is_write();
        return machine::fault{};
    });
    // The third wish goes to the spare, drive 2, and the half second of blinking is over when its
    // writes are counted.
    blink(5, {0, 0, BLINK_TEST_REWRITE});
    let_seconds_pass(1);
    EXPECT_EQ(spare_writes, 0u);

    // Reads still work, so the test gets as far as writing back and fails there.
    v.on_data_command(v.disk(1), [](const machine::ata_command &command, unsigned) {
        return machine::fault{command.is_write() ? machine::fault::abort : machine::fault::none};
    });
    blink(50, {0, BLINK_TEST_REWRITE});
    EXPECT_TRUE(v.wait_for_log("Fail device: D001"));
    EXPECT_TRUE(v.reads_back());
}

TEST(DriveExercise, ADiskThatIsPulledWhileItWritesBackIsNotBlamed)
{
    guarded_volume v(RAID1);
    std::atomic<bool> pulled{false};
    v.on_data_command(v.disk(1), [&](const machine::ata_command &command, unsigned) {
        // Only the first write pulls the disk, and it does so before that write has been answered.
        if (command.is_write() && !pulled.exchange(true))
            v.pull(1);
        return machine::fault{};
    });
    blink(50, {0, BLINK_TEST_REWRITE});
    EXPECT_TRUE(v.reaches(VOL_DEGRADED));
    let_seconds_pass(1);
    EXPECT_EQ(v.failure_reason(1), FAIL_HOT_REMOVED);
}

// The host may ask for any length of time.
TEST(DriveExercise, DoesNotKeepAVolumeFromItsRedundancy)
{
    guarded_volume v(RAID5, {.spares = 1, .filled = false});
    v.set_surface_delay(1);
    // 36000 tenths are an hour, so surface initialisation and rebuilding both have to get done
    // beside the tests.
    blink(36000, {BLINK_TESTS, BLINK_TESTS, BLINK_TESTS, BLINK_TESTS, BLINK_TESTS});
    ASSERT_TRUE(v.write(0, v.blocks()));
    EXPECT_TRUE(eventually([&] { return v.count_events(EVENT_SURFACE_INITIALISED) == 1; }, 600));
    v.pull(0);
    EXPECT_TRUE(v.reaches_state_with_spare());
    EXPECT_TRUE(v.reads_back());
}

}  // namespace
}  // namespace tarvo::test
