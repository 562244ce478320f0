// The console runs in the background task, which sleeps during a console request. Nothing may wait for it then.
#include "tests/support/console_calls.h"
#include "tests/support/diagnostic_calls.h"
#include "tests/support/moving_volume.h"

namespace tarvo::test {
namespace {

constexpr const char *DRAINING_LINES[] = {"bmic flush_cache", "ciss sync_cache_10 unit=0",
                                          "bmic read block=9000 count=1", "ciss verify_10 unit=0 cdb[4]=36 cdb[8]=200"};

bool is_carried_out(rig &r, const char *line)
{
    const std::string answer = r.console(line);
    const bool done = answer.find("Command=") != answer.npos && answer.find("FAILED!") == answer.npos;
    EXPECT_TRUE(done || answer.find("try again") != answer.npos) << line << " was answered with:\n" << answer;
    return done;
}

// The host keeps the volume busy, and the line is typed over and over, for as long as `go_on` says so.
void type_under_load(moving_rig &r, const char *line, const std::function<bool()> &go_on)
{
    std::atomic<bool> stop{false};
    thread typist("typist", [&] {
        while (!stop && !testing::Test::HasFailure())
            is_carried_out(r, line);
    });
    r.keep_busy_while(go_on);
    stop = true;
}

// While one chunk is being moved, the host reads a block of the next. The disk takes seconds to fail that read, so it
// starts over when the chunk has reached it. A VERIFY that meets a chunk waits for it in the Parse task.
void type_during_move(moving_rig &r, volume_ledger &volume, const char *line)
{
    constexpr u64 CHUNK_BLOCKS = 2048, LATE_BLOCK = 3 * CHUNK_BLOCKS + 1001;
    std::atomic<bool> chunk_is_near{false};
    r.on_data_command([&](const machine::ata_command &command, unsigned bay) {
        if (bay != 0) {
            if (command.is_write() && command.lba == CHUNK_BLOCKS && command.blocks() >= CHUNK_BLOCKS / 8)
                chunk_is_near = true;
            return machine::fault{.delay_ns = 400 * NS_PER_MS};
        }
        if (command.is_read() && command.lba == LATE_BLOCK && command.blocks() == 1)
            return machine::fault{.kind = machine::fault::unreadable, .delay_ns = NS_PER_SECOND};
        return machine::fault{};
    });

    host::change_volume(0, {.drives = {{1, 2}}, .blocks = volume.volume.blocks});
    thread reader("reader", [&] {
        for (const u64 deadline = clock_ns() + 60 * NS_PER_SECOND; !chunk_is_near; msleep(5))
            ASSERT_LT(clock_ns(), deadline);
        EXPECT_TRUE(ok(host::scsi(
            0, {.cdb = {SCSI_READ_10, 0, 0, 0, LATE_BLOCK >> 8, LATE_BLOCK & 0xFF, 0, 0, 1, 0}, .in_bytes = 512})));
    });
    thread verifier("verifier", [] {
        for (bool last_block = false; is_being_transformed(0); last_block = !last_block)
            EXPECT_TRUE(ok(host::scsi(
                0, {.cdb = {SCSI_VERIFY_10, 0, 0, 0, u8(last_block * 0x27), u8(last_block * 0xFF), 0, 0, 1, 0}})));
    });
    type_under_load(r, line, [] { return is_being_transformed(0); });
    reader.join();
    r.on_data_command({});
}

void type_during_self_tests(moving_rig &r, const char *line)
{
    thread tool("tool", [&] {
        for (unsigned batch = 0; batch < 20; batch++) {
            (void)run_batch({{12, 1}});  // it may give way to a command that drains
            msleep(3 * batch);
        }
    });
    type_under_load(r, line, [&] { return !tool.finished(); });
}

TEST(ConsoleRequests, NeverWaitForAHostRequestThatNeedsTheBackgroundTask)
{
    for (const u64 seed : seeds(3)) {
        for (const char *line : DRAINING_LINES) {
            SCOPED_TRACE(testing::Message() << line << ", seed " << seed);
            moving_rig r(seed);
            volume_ledger &volume = r.add_volume({.drives = {0}, .strip_blocks = 16, .blocks = 10240});

            type_during_move(r, volume, line);
            type_during_self_tests(r, line);
            ASSERT_TRUE(is_carried_out(r, line));
            r.check_every_block();
        }
    }
}

}  // namespace
}  // namespace tarvo::test
