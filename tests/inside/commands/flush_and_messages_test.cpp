// The flush command over drives that cache writes, and the messages that only a SAS disk takes.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"
#include "tests/support/sas_port.h"

namespace tarvo::test {
namespace {

// A volume on disk 1, whose write cache is on.
unsigned cached_volume(rig &r)
{
    // The order matters. The first volume creates the configuration that holds the flag, and
    // creating the second one changes that configuration, which makes the flag take effect on the
    // disks.
    host::create_volume({.drives = {0}});
    global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_WRITE_CACHE_ON;
    const unsigned unit = visible_volume({.drives = {1}});
    EXPECT_TRUE(r.disk(1).write_cache_enabled());
    return unit;
}

TEST(FlushCommand, OnlyWhatItOrTheUnloadHasFlushedOutlivesThePower)
{
    // Each ending is paired with whether the data must then be on the medium. The last is a flush
    // command that is refused, and a refused command must not flush either.
    const std::pair<std::function<void(rig &)>, bool> endings[] = {
        {[](rig &) { EXPECT_TRUE(ok(host::bmic_write(BMIC_FLUSH_CACHE, bytes{0}))); }, true},
        {[](rig &r) { r.unload(); }, true},
        {[](rig &) { EXPECT_FALSE(host::bmic_write(BMIC_FLUSH_CACHE, bytes{2})); }, false},
    };
    for (const auto &[ending, survives] : endings) {
        in_own_process([&] {
            rig r({.disks = 2});
            const unsigned unit = cached_volume(r);
            // The disk is read past the controller, so the volume's block 0 has to be looked up at
            // its place on the disk.
            const u64 offset = host::find_volume(unit)->offset;
            const bytes data = random_blocks(256, 1);
            EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
            ending(r);
            // The data is random so that the expected mismatch means something: an unwritten disk
            // cannot match it by chance.
            EXPECT_EQ(r.disk(1).peek_what_is_flushed(offset, 256) == data, survives);
        });
    }
}

TEST(FlushCommand, FailsWhenADriveCannotFlush)
{
    in_own_process([] {
        rig r({.disks = 2});
        cached_volume(r);
        // Set after the volume exists, so that flushes during its creation still succeed.
        r.disk(1).on_command([](const machine::ata_command &command) {
            return machine::fault{command.opcode == machine::ata::FLUSH_CACHE_EXT ? machine::fault::abort
                                                                                  : machine::fault::none};
        });
        // Sense key 3 with additional code 0x11 and qualifier 0x00, packed into one number from
        // the high byte down.
        EXPECT_EQ(host::bmic_write(BMIC_FLUSH_CACHE, bytes{0}).sense_code(), 0x031100u);
    });
}

// Some actions end the work of the drives, others only that of the board's I2C buses.
TEST(FlushCommand, APowerActionComesAfterTheFlushAndLeavesNoCommandWaiting)
{
    // The power action, and whether the controller still carries out writes after it.
    const std::pair<u8, bool> actions[] = {{2, false}, {5, false}, {6, false}, {17, true}};
    for (const auto &[action, serves_on] : actions) {
        SCOPED_TRACE(int{action});
        in_own_process([&] {
            rig r({.disks = 2, .mode = scheduler_mode::simulated});
            const unsigned unit = cached_volume(r);
            const u64 offset = host::find_volume(unit)->offset;
            const bytes data = random_blocks(64, 1);
            EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
            // The first byte asks for the flush, the second names the action.
            EXPECT_TRUE(ok(host::bmic_write(BMIC_FLUSH_CACHE, bytes{0, action})));
            // Where writes are no longer served, this one must still come back, with an error. It
            // goes to block 1000 to leave the data at block 0 alone.
            EXPECT_EQ(ok(host::write_blocks(unit, 1000, data)), serves_on);

            // Long enough for the checks that the background task makes every minute. The first to miss the I2C engine
            // says so with an assertion.
            if (serves_on)
                r.allow_debug_assertions();
            // 200 seconds, enough for three of the checks made every minute.
            msleep(200'000);
            r.unload();
            r.cut_power();
            // The power is cut first, so whatever was left in the disk's write cache does not
            // count.
            EXPECT_EQ(r.disk(1).peek(offset, 64), data);
        });
    }
}

TEST(TaskManagement, FreesACommandThatASasDiskHasLost)
{
    constexpr u8 FIRST_SLOT_TAG = 0x10;
    // Aborting a single task has to name its tag, which starts at byte 4. The other three messages
    // act on whatever the disk holds and carry no tag.
    const bytes messages[] = {
        {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_ABORT_TASK, 0, 0, FIRST_SLOT_TAG},
        {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_ABORT_TASK_SET},
        {CISS_MSG_RESET, CISS_RESET_LUN},
        {CISS_MSG_RESET, CISS_RESET_NEXUS},
    };
    in_own_process([&] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 2);
        rig r({.disks = 0, .mode = scheduler_mode::simulated});
        const unsigned unit = visible_volume({.drives = {2}});
        const bytes data = random_blocks(1, 1);
        EXPECT_TRUE(ok(host::write_blocks(unit, 77, data)));

        const host::dma_buffer buffer(512);
        host::block_queue queue(unit);
        for (const bytes &message : messages) {
            SCOPED_TRACE(testing::PrintToString(message));
            // Each round reads the same block, so data left from the round before would hide a
            // read that never arrived.
            std::ranges::fill(buffer.span(), 0);
            // Drops the first one-block read and lets the disk answer everything else itself. The
            // exchange runs last in the condition, so other commands do not use up the single
            // loss. Installing a new script in each round arms it again.
            disk.script = [lost = false](const sas_command &command) mutable {
                const bool lose = command.opcode() == SCSI_READ_10 && command.room == 512 && !std::exchange(lost, true);
                return lose ? std::optional(sas_answer{.lost = true}) : std::nullopt;
            };
            queue.submit(queue.reading, 77, buffer.span(), 0);
            msleep(100);
            // Proves that the read really hangs. Had it finished already, the message would have
            // nothing to free.
            ASSERT_EQ(attribute_of_host("commands_outstanding"), "1\n");

            const u64 start = clock_ns();
            // The message goes to the physical drive, while the stuck read was sent to the volume.
            // The read must nevertheless succeed with the right data, so the firmware has to send
            // it to the disk again.
            EXPECT_EQ(send_message(host::drive_lun(2), message).CommandStatus, CMD_SUCCESS);
            EXPECT_TRUE(ok(queue.wait()));
            EXPECT_LT(clock_ns() - start, 4500 * NS_PER_MS) << "it was the firmware's own time-out that helped";
            EXPECT_TRUE(same_blocks(buffer.span(), data));
        }
    });
}

TEST(TaskManagement, WhatThePortDriverRefusesIsReportedAndTheDiskGoesOn)
{
    in_own_process([] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 2);
        rig r({.disks = 0});
        const filled_volume volume({.drives = {2}});
        {
            // The port driver's call table is in use by the running firmware, so the entry is
            // replaced with interrupts off. The scope ends before the message is sent, which needs
            // them on again.
            interrupts_off while_calls_change;
            PALRoot[0].CallIn.ResetLU = [](u8, pal_handle, u16) { return PAL_FAILURE; };
        }
        EXPECT_EQ(send_message(host::drive_lun(2), {CISS_MSG_RESET, CISS_RESET_LUN}).CommandStatus, CMD_HARDWARE_ERR);

        const bytes query = {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_QUERY_TASK_SET};
        // Unlike the reset, a query that the port driver answers with "unsuccessful" still
        // completes with success. The outcome shows in the log alone.
        EXPECT_EQ(send_message(host::drive_lun(2), query).CommandStatus, CMD_SUCCESS);
        EXPECT_TRUE(r.logged("PAL_API_QueryTaskSet returned UNSUCCESSFUL"));
        EXPECT_TRUE(volume.is_whole());
    });
}

}  // namespace
}  // namespace tarvo::test
