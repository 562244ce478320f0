// What the console shows of requests that wait, and its logs of those that have completed.
#include "tests/support/console_calls.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

// One tick is 10 microseconds, so a logged latency of 100,000 is one second.
constexpr u64 FINE_TICKS_PER_SECOND = 100'000;
constexpr u64 READ = 0x20, WRITE = 0x30;

// Latency, command, block and count of each entry.
using log_row = std::array<u64, 4>;

// The arguments are put right behind the command, so they have to begin with a space. The
// position, the time and the unit are skipped in each row.
std::vector<log_row> logical_log(rig &r, const std::string &arguments = "")
{
    return rows_of<4>(r.console("show lreq" + arguments), "%*u %*u %lu U%*u %lx %lx %lx");
}

// Latency, drive, block and count.
std::vector<log_row> physical_log(rig &r)
{
    // The second value is the drive here and not the command, so blocks_in can't be used on these
    // rows: it would take the drive's number for a command.
    return rows_of<4>(r.console("show preq"), "%*u %*u %lu D%lu %*x %lx %lx");
}

// Other commands may get into the log on their own, so only reads and writes are kept, in the
// order in which they were logged.
std::vector<u64> blocks_in(const std::vector<log_row> &rows)
{
    std::vector<u64> blocks;
    for (const log_row &row : rows)
        if (row[1] == READ || row[1] == WRITE)
            blocks.push_back(row[2]);
    return blocks;
}

TEST(StalledRequests, AreNamedWithTheirAgeAndTheLocksThatTheyHold)
{
    guarded_volume r(RAID5);
    r.console("log lreq 16 wrap");
    // The first place of block 0x123 tells which drive to silence, and the block on that drive
    // which the console has to name.
    const guarded_volume::place place = r.places_of(0x123).at(0);
    r.disk(place.bay).go_silent(machine::sata_device::silence::until_reset);

    // This write of blocks 0x123 and 0x124 gets stuck at the silent drive and keeps its stripe
    // lock. The write of 0x126 three seconds later needs the same lock and waits, so the ages are
    // then about 5 and 2 seconds.
    thread holder("holder", [&] { EXPECT_TRUE(r.write(0x123, 2)); });
    msleep(3000);
    thread waiter("waiter", [&] { EXPECT_TRUE(r.write(0x126, 1)); });
    msleep(2000);

    for (const std::string context : {"", "!"}) {
        const std::string queues = r.console(context + "show queues");
        // The values are the drive, the block on it, the host's block and the age in seconds.
        // Exactly one such line may appear, since the second write hasn't got as far as a drive.
        const auto at_drive = rows_of<4>(
            queues, " * outst_phys[D%lu] depth=%*u preq=%*x(op=%*x blk=%lx c=%*x) lreq(U00 blk=%lx%*[^T]T=%lu");
        ASSERT_EQ(at_drive.size(), 1u) << queues;
        EXPECT_EQ(at_drive[0][0], place.bay);
        EXPECT_EQ(at_drive[0][1], place.block);
        EXPECT_EQ(at_drive[0][2], 0x123u);
        // The age is at least the 3 + 2 seconds slept. The upper limit leaves room for a slow
        // console, which is asked twice.
        EXPECT_TRUE(at_drive[0][3] >= 5 && at_drive[0][3] < 12) << queues;

        const auto requests = rows_of<1>(queues, " * outst_phys[D%*u] depth=%*u preq=%lx");
        ASSERT_EQ(requests.size(), 1u) << queues;
        // The pointer is read as hexadecimal from the listing and handed back in decimal. The
        // structure shown has to name the same drive and the same pointer.
        const std::string request = r.console(context + "show preq_struct " + std::to_string(requests[0][0]));
        EXPECT_EQ(rows_of<1>(request, "actual_drive: %lu"), (std::vector<std::array<u64, 1>>{{place.bay}})) << request;
        EXPECT_EQ(rows_of<1>(request, "UserCmdPtr: %lx"), requests) << request;

        const auto waiting = rows_of<2>(queues, " * st_wait%*[^U]U00 blk=%lx%*[^T]T=%lu");
        ASSERT_EQ(waiting.size(), 1u) << queues;
        EXPECT_EQ(waiting[0][0], 0x126u);
        // The difference in age is compared, because both ages grow while the console is being
        // asked but their distance stays at 3.
        EXPECT_NEAR(double(at_drive[0][3] - waiting[0][1]), 3, 1);

        EXPECT_TRUE(answers(r, context + "show stripe_locks", "(blk=0x000000123, L=0x0002)\n\nFREE lock"));
    }
}

TEST(RequestLogs, StopWhenFullOrWrapAndShowTheBlockAskedFor)
{
    guarded_volume r(RAID1);
    // Six writes of 5 blocks begin at 10, 20 and so on to 60, so the one at 40 covers blocks 40 to
    // 44.
    const auto write_six = [&] {
        for (u64 block = 10; block <= 60; block += 10)
            EXPECT_TRUE(r.write(block, 5));
    };

    r.console("log lreq 4");
    write_six();
    // Without wrap, the log is full after four requests and ignores the writes at 50 and 60.
    EXPECT_EQ(blocks_in(logical_log(r)), (std::vector<u64>{10, 20, 30, 40}));

    r.console("log lreq 4 wrap");
    write_six();
    // With wrap, the last two writes take the places of those at 10 and 20, and the rows still
    // come oldest first.
    EXPECT_EQ(blocks_in(logical_log(r)), (std::vector<u64>{30, 40, 50, 60}));
    // 44 is the last block of the write at 40, and 45 lies in the gap before 50. A request is
    // found by any block that it covers, not only by its first.
    EXPECT_EQ(blocks_in(logical_log(r, " block=44")), std::vector<u64>{40});
    EXPECT_EQ(blocks_in(logical_log(r, " block=45")), std::vector<u64>{});

    // A size that can't be allocated leaves no log at all: the one with four entries is gone too.
    EXPECT_TRUE(answers(r, "log lreq 0xffffffff", "MEMORY ALLOCATION FAILED"));
    EXPECT_TRUE(answers(r, "show lreq", "not enabled"));
}

TEST(RequestLogs, StopAtTheLateRequestAndKeepThoseBeforeIt)
{
    for (const std::string limited : {"lreq", "preq"}) {
        guarded_volume r(RAID0);
        // Both logs wrap at three entries. Then the one under test is set up again with a limit of
        // 50,000 ticks, half a second.
        r.console("log lreq 3 wrap");
        r.console("log preq 3 wrap");
        r.console("log " + limited + " 3 wrap:max_lat=50000");

        for (u64 block = 1; block <= 8; block++) {
            // Block 5 takes 400 ms, or 40,000 ticks, and stays below the limit. Block 6 takes a
            // second, or 100,000, and goes over it.
            r.disk(0).answer_late(block == 6 ? NS_PER_SECOND : block == 5 ? 400 * NS_PER_MS : 0);
            EXPECT_TRUE(r.reads_back(block));
        }
        EXPECT_TRUE(r.logged("Logging stopped (max " + limited + " latency exceeded)"));

        // The drive's request completes first, and may stop the log before the host's gets into it.
        const std::vector<log_row> physical = physical_log(r);
        // The three entries are the late request and the two before it. Blocks 7 and 8 were read
        // after the stop and must not have pushed them out.
        ASSERT_EQ(physical.size(), 3u);
        EXPECT_EQ(physical[1][2], 5u);
        EXPECT_EQ(physical[2][2], 6u);
        EXPECT_GE(physical[2][0], FINE_TICKS_PER_SECOND);
        // A limit on either log stops both, so the host's log never ends with 7 or 8.
        EXPECT_EQ(blocks_in(logical_log(r)).back(), limited == "lreq" ? 6u : 5u);
    }
}

TEST(RequestLogs, ComeAndGoWhileRequestsComplete)
{
    for (const u64 seed : seeds(3)) {
        guarded_volume r(RAID5, {.seed = seed});
        r.disk(2).answer_late(NS_PER_MS);
        std::atomic<bool> done{false};
        r.start_load();
        // Requests keep completing here while the other thread replaces, resizes and frees the
        // logs that they are entered into.
        thread driver("driver", [&] {
            while (!done)
                r.run_load(20), msleep(50);
        });

        // The last line switches the logs on again, or the physical log would be off when it is
        // checked below.
        for (const char *line : {"log all", "log lreq 1 wrap", "log preq 2 wrap", "log malloc 1", "show preq",
                                 "log preq 5000", "show preq", "log lreq 0", "log preq 0", "log malloc 0", "log all"})
            r.console(line);
        EXPECT_FALSE(physical_log(r).empty());
        // The driver's loop has no other end, so this has to be set before the thread goes out of
        // scope.
        done = true;
    }
}

TEST(RequestLogs, AreStartedWithTheControllerOnceThatHasBeenSet)
{
    guarded_volume r(RAID1);
    // The 2 and the 50 are the sizes of the host's log and the drives' log. They take effect at
    // the next load, without a "log" command.
    r.console("set io_log_params 0x30003 2 50");
    r.reload();
    EXPECT_TRUE(r.wait_for_log("Logging next 50 physical"));
    msleep(1000);
    for (const u64 block : {7, 8, 9})
        EXPECT_TRUE(r.write(block));
    // Three writes into a log of two entries leave the last two, so it was started with wrap.
    EXPECT_EQ(blocks_in(logical_log(r)), (std::vector<u64>{8, 9}));
}

}  // namespace
}  // namespace tarvo::test
