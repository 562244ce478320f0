// Resets and task management from the host: by message, and by the error handler for commands that are overdue.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/block_queue.h"
#include "host/dma_buffer.h"
#include "machine/atapi_drive.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::drive_lun;
using host::raid_level;
using host::volume_lun;

// The messages go one after another to a single rig, so whatever one of them leaves behind is
// there for the next. Only volume 0 exists, on drive 0.
TEST(HostResets, EachMessageGetsItsStatus)
{
    rig r({.disks = 2});
    visible_volume({.drives = {0}});
    const host::lun_address controller{}, bad_path{0, 0, 0, 0xC0, 0, 0x84, 0, 1},
        missing_path{0, 0, 0, 0xC0, 0, 0x83, 0, 1}, second_lun{0, 0, 0, 0xC0, 1, 0, 0, 1};
    // The status depends on the address as much as on the message: a no-op succeeds at the
    // controller but is invalid at a volume, and a LUN reset of a volume that does not exist ends
    // in a target status where a missing path gives CMD_INVALID.
    const struct {
        host::lun_address lun;
        bytes cdb;
        u16 status;
    } messages[] = {
        {controller, {CISS_MSG_NO_OP}, CMD_SUCCESS},
        {controller, {4}, CMD_INVALID},
        {controller, {CISS_MSG_SCAN, CISS_SCAN_ALL}, CMD_SUCCESS},
        {controller, {CISS_MSG_SCAN, CISS_SCAN_BUS}, CMD_INVALID},
        {controller, {CISS_MSG_RESET, 2}, CMD_INVALID},
        {controller, {CISS_MSG_RESET, CISS_RESET_BUS, 0, 0, 0, 0, 0, 2}, CMD_INVALID},
        {controller, {CISS_MSG_RESET, CISS_RESET_TARGET, 0, 0, 0, 0, 0xFF, 0xFF}, CMD_INVALID},
        {controller, {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_QUERY_TASK}, CMD_INVALID},
        {volume_lun(0), {CISS_MSG_NO_OP}, CMD_INVALID},
        {volume_lun(0), {CISS_MSG_RESET, CISS_RESET_CONTROLLER}, CMD_INVALID},
        {volume_lun(1), {CISS_MSG_RESET, CISS_RESET_LUN}, CMD_TARGET_STATUS},
        {volume_lun(200), {CISS_MSG_RESET, CISS_RESET_LUN}, CMD_TARGET_STATUS},
        {drive_lun(5), {CISS_MSG_RESET, CISS_RESET_TARGET}, CMD_INVALID},
        {drive_lun(32), {CISS_MSG_RESET, CISS_RESET_NEXUS}, CMD_INVALID},
        {bad_path, {CISS_MSG_RESET, CISS_RESET_TARGET}, CMD_INVALID},
        {missing_path, {CISS_MSG_RESET, CISS_RESET_TARGET}, CMD_INVALID},
        {missing_path, {CISS_MSG_RESET, CISS_RESET_LUN}, CMD_INVALID},
        {missing_path, {CISS_MSG_RESET, CISS_RESET_NEXUS}, CMD_INVALID},
        {second_lun, {CISS_MSG_RESET, CISS_RESET_LUN}, CMD_INVALID},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_ABORT_TASK_SET}, CMD_INVALID},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_CLEAR_ACA}, CMD_INVALID},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, 0x0E}, CMD_INVALID},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_ABORT_TASK}, CMD_INVALID},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_ABORT_TASK, 0, 0, 0x10}, CMD_SUCCESS},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_QUERY_TASK, 0, 0, 0x10}, CMD_SUCCESS},
        {drive_lun(0), {CISS_MSG_TASK_MANAGEMENT, CISS_TMF_QUERY_ASYNC_EVENT}, CMD_SUCCESS},
    };
    for (const auto &it : messages) {
        SCOPED_TRACE(&it - messages);
        const passthru_error_info answer = send_message(it.lun, it.cdb);
        EXPECT_EQ(answer.CommandStatus, it.status);
        // A refused message has to point at the CDB as the wrong field, even in the rows where it
        // is the address that cannot be used.
        if (it.status == CMD_INVALID) {
            EXPECT_EQ(answer.MoreErrorInfo.invalid.offset, offsetof(CommandList_struct, Cdb));
        } else if (it.status == CMD_TARGET_STATUS) {
            // Byte 12 of fixed-format sense data is the additional sense code. Volumes 1 and 200
            // were never created, so both must say that the logical unit is not supported.
            EXPECT_EQ(answer.SenseData[12], ASC_LUN_NOT_SUPPORTED);
        }
    }
    // None of the messages above, refused or accepted, may have cost the volume its state.
    EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
}

TEST(HostResets, AScanMessageFindsTheDiskWhoseArrivalWasDropped)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    const bytes data = random_blocks(8, 1);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

    constexpr u8 HOT_PLUG_TOO = 1;
    // Background work is switched off together with hot plug, so the disk plugged in next is not
    // picked up by itself.
    EXPECT_TRUE(ok(host::ciss({}, {{CISS_BMIC_WRITE, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}})));
    r.plug(1, r.new_disk());
    msleep(3000);
    // This has to fail first: if the disk were already known here, finding it after the scan would
    // prove nothing about the scan.
    EXPECT_FALSE(host::identify_drive(1));

    EXPECT_EQ(send_message({}, {CISS_MSG_SCAN, CISS_SCAN_ALL}).CommandStatus, CMD_SUCCESS);
    EXPECT_TRUE(host::identify_drive(1));
    // Background work comes back on before the data is compared, so the volume is checked in
    // normal operation.
    EXPECT_TRUE(ok(host::ciss({}, {{CISS_BMIC_WRITE, 0, 0, 0, 0, 0, BMIC_BKGND_ENABLE}})));
    EXPECT_TRUE(volume_holds(unit, 0, data));
}

// The late answer keeps one read at the disk while both messages are sent. Aborting this tag gives
// CMD_SUCCESS in the table of the first test, where no such read is waiting; here it must be
// CMD_UNABORTABLE.
TEST(HostResets, ACommandAtASataDiskIsFoundByItsTagAndCannotBeAborted)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    const host::dma_buffer buffer(512);
    host::block_queue queue(unit);
    r.disk(0).answer_late(500 * NS_PER_MS);
    queue.submit(queue.reading, 0, buffer.span(), 0);

    constexpr u8 FIRST_SLOT_TAG = 0x10;
    EXPECT_EQ(send_message(drive_lun(0), {0, CISS_TMF_ABORT_TASK, 0, 0, FIRST_SLOT_TAG}).CommandStatus,
              CMD_UNABORTABLE);
    EXPECT_EQ(send_message(drive_lun(0), {0, CISS_TMF_QUERY_TASK, 0, 0, FIRST_SLOT_TAG}).CommandStatus, CMD_SUCCESS);
    // The refused abort must leave the read alone: it still completes, and without an error.
    EXPECT_TRUE(ok(queue.wait()));
    r.disk(0).answer_late(0);
}

// All six resets run in turn on the same volume, so harm done by one also shows up in the passes
// after it. The whole sequence is repeated for each seed.
TEST(HostResets, ResetsInTheMiddleOfWritesLoseNoCommandNoDataAndNoDrive)
{
    const struct {
        host::lun_address lun;
        u8 kind;
    } resets[] = {
        {volume_lun(0), CISS_RESET_LUN}, {volume_lun(0), CISS_RESET_TARGET}, {drive_lun(0), CISS_RESET_TARGET},
        {drive_lun(1), CISS_RESET_LUN},  {drive_lun(2), CISS_RESET_NEXUS},   {host::CONTROLLER_LUN, CISS_RESET_BUS},
    };
    for (const u64 seed : seeds(3)) {
        rig r({.disks = 3, .seed = seed});
        // Writes of 20 blocks on strips of 16 always cross a strip boundary: the first covers
        // blocks 0 to 19 and crosses at 16. A reset can therefore catch a write with only some of
        // its strips on the disks.
        const unsigned unit = visible_volume({.level = raid_level::raid5, .drives = {0, 1, 2}, .strip_blocks = 16});
        constexpr unsigned WRITES = 60, BLOCKS = 20;
        // Declared before the queue and so destroyed after it, because the queued writes point
        // into this memory.
        const host::dma_buffer buffer(WRITES * BLOCKS * 512);
        host::block_queue queue(unit);

        for (const auto &reset : resets) {
            SCOPED_TRACE(&reset - resets);
            // The index stays below 10, so seed * 10 + index never repeats, and each pass writes
            // data that differs from the last. A lost write then shows as old blocks.
            const bytes data = random_blocks(WRITES * BLOCKS, seed * 10 + (&reset - resets));
            // The buffer can be filled again only because the previous pass has waited for all of
            // its writes.
            std::ranges::copy(data, buffer.data());
            for (unsigned n = 0; n < 3; n++)
                r.disk(n).answer_late(2 * NS_PER_MS);
            for (unsigned i = 0; i < WRITES; i++)
                queue.submit(queue.writing, i * BLOCKS, buffer.span().subspan(i * BLOCKS * 512, BLOCKS * 512), i);
            // The random pause, set against disks that answer 2 ms late, lets the reset arrive at
            // different stages of the 60 writes.
            msleep(random_below(20));

            EXPECT_EQ(send_message(reset.lun, {CISS_MSG_RESET, reset.kind}).CommandStatus, CMD_SUCCESS);
            // A reset addressed to the volume may be answered only when the host has no command
            // outstanding any more. The resets of drives and of the bus are not held to this.
            if (reset.lun == volume_lun(unit)) {
                EXPECT_EQ(attribute_of_host("commands_outstanding"), "0\n");
            }
            // One wait for each write submitted. All must succeed, including those that were at a
            // disk when the reset came, so a reset never reaches the writer as an error.
            for (unsigned i = 0; i < WRITES; i++)
                EXPECT_TRUE(ok(queue.wait()));
            EXPECT_TRUE(volume_holds(unit, 0, data));
            EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);
        }
    }
}

// Each reset finds a write at the disk, so each is a COMRESET.
TEST(HostResets, ASlowDiskOrASlowAdapterIsWaitedFor)
{
    // Two disks that need 2.5 s and 15 s to become ready, then two engines that are slow to stop.
    // The last leaves reset_stops_engine at its default; the next test combines the same hour with
    // false, and there the port never stops.
    const machine::ahci_traits slow[] = {{.device_ready_ns = 2500 * NS_PER_MS},
                                         {.device_ready_ns = 15 * NS_PER_SECOND},
                                         {.engine_stop_ns = 900 * NS_PER_MS, .reset_stops_engine = false},
                                         {.engine_stop_ns = 3600 * NS_PER_SECOND}};
    for (const machine::ahci_traits &adapters : slow) {
        SCOPED_TRACE(&adapters - slow);
        rig r({.disks = 2, .server = {.adapters = adapters}});
        filled_volume volume({.drives = {0, 1}});
        for (u64 round = 2; round < 5; round++) {
            // The 700 ms hold the write at the disk, and the 10 ms below give the writer time to
            // get it there. The delay is lifted before the reset so that later commands are not
            // slowed too.
            r.disk(0).answer_late(700 * NS_PER_MS);
            const thread writer("writer", [&] { volume.refill(round); });
            msleep(10);
            r.disk(0).answer_late(0);
            EXPECT_EQ(send_message(drive_lun(0), {CISS_MSG_RESET, CISS_RESET_TARGET}).CommandStatus, CMD_SUCCESS);
        }
        EXPECT_TRUE(volume.is_whole());
    }
}

// Neither waiting nor a reset stops this engine, so it may still access the memory of the write.
// Completing the write would give that memory back to the host too early, hence the command must
// stay unanswered and the controller locks up instead.
TEST(HostResets, AnAdapterThatNeverStopsKeepsItsBuffers)
{
    rig r({.disks = 1, .server = {.adapters = {.engine_stop_ns = 3600 * NS_PER_SECOND, .reset_stops_engine = false}}});
    const unsigned unit = visible_volume({.drives = {0}});
    r.expect_lockup();
    r.disk(0).answer_late(600 * NS_PER_SECOND);

    std::atomic<bool> answered = false;
    EXPECT_TRUE(r.run_until_power_cut([&] {
        const thread writer("writer", [&] {
            (void)host::write_blocks(unit, 0, random_blocks(1, 1));  // it must not end at all
            answered = true;
        });
        EXPECT_TRUE(r.wait_for_log("Port A0 does not stop"));
        EXPECT_FALSE(answered);
        // The write can never end, so the power cut is what brings this scenario to its close.
        r.cut_power();
    }));
}

TEST(HostResets, ADiskThatIsExchangedDuringOurResetIsNotTakenForTheMember)
{
    rig r({.disks = 2, .server = {.adapters = {.link_silence_ns = 200 * NS_PER_MS}}});
    const filled_volume volume({.drives = {0, 1}});
    machine::disk &stranger = r.new_disk();
    const host::dma_buffer buffer(512);
    host::block_queue queue(volume.unit);
    r.disk(0).answer_late(NS_PER_SECOND);
    queue.submit(queue.reading, 0, buffer.span(), 0);
    msleep(10);

    // The exchange comes about 50 ms after the reset is sent, within the 200 ms of link silence
    // set for the adapter, so the loss of the link could be mistaken for an effect of the reset.
    const thread exchange("exchange", [&] {
        msleep(50);
        r.pull(0);
        r.plug(0, stranger);
    });
    (void)send_message(drive_lun(0), {CISS_MSG_RESET, CISS_RESET_TARGET});  // either answer is right
    // The volume has no redundancy: with one member gone the read cannot be served, and the volume
    // must fail rather than go on with the stranger's blocks.
    EXPECT_FALSE(queue.wait());
    EXPECT_TRUE(reaches_state(volume.unit, VOL_FAILED));
    // The new disk is still recognised as drive 0 under its own serial number; it is just not a
    // member.
    EXPECT_TRUE(eventually([&] {
        const auto drive = host::identify_drive(0);
        return drive && drive->serial_number == stranger.serial_number();
    }));
}

// After a reset a disk has to say who it is, and to switch off the write cache that the reset has brought back.
TEST(HostResets, ADiskThatRefusesWhatMustFollowItsResetGetsNoWriteUntilItObeysOrIsFailed)
{
    constexpr u8 IDENTIFY = 0xEC, SET_FEATURES = 0xEF;
    constexpr int FOR_EVER = 1'000'000;
    for (const u8 refused : {IDENTIFY, SET_FEATURES}) {
        for (const int times : {2, FOR_EVER}) {
            SCOPED_TRACE(testing::Message() << "command " << int(refused) << ", " << times << " times");
            // With settings_outlast_reset false, the reset undoes the disk's settings, so the
            // write cache has to be switched off again.
            rig r({.disks = 2, .traits = {.settings_outlast_reset = false}});
            filled_volume volume({.level = raid_level::raid1, .drives = {0, 1}});
            machine::disk &disk = r.disk(0);
            disk.answer_late(700 * NS_PER_MS);
            const thread writer("writer", [&] { volume.refill(2); });
            msleep(10);
            disk.answer_late(0);

            const unsigned resets_before = disk.resets();
            std::atomic<int> left = times;
            std::atomic<unsigned> cached_writes = 0;
            disk.on_command([&](const machine::ata_command &command) {
                // Counts the writes that arrive after the reset while the cache is on. A single
                // one means that the disk was used before it was set up again.
                cached_writes += command.is_write() && disk.resets() != resets_before && disk.write_cache_enabled();
                // The order of the conditions matters: left goes down only for the refused opcode
                // and stops at zero. With 2, it runs 2, 1, 0, and the third such command is
                // obeyed.
                const bool refuses = command.opcode == refused && left > 0 && left--;
                return machine::fault{.kind = refuses ? machine::fault::abort : machine::fault::none};
            });
            EXPECT_EQ(send_message(drive_lun(0), {CISS_MSG_RESET, CISS_RESET_TARGET}).CommandStatus, CMD_SUCCESS);
            EXPECT_TRUE(eventually([&] { return writer.finished(); }, 600));
            // Shows that the refused command was really sent after the reset; otherwise the test
            // could pass without a refusal.
            EXPECT_NE(left, times);
            EXPECT_EQ(cached_writes, 0u);
            // After two refusals the disk is taken back and the mirror is complete. If it refuses
            // for ever, the disk is failed and the data must be whole on the other one.
            EXPECT_TRUE(volume.is_whole(times == FOR_EVER ? VOL_DEGRADED : VOL_OK));
        }
    }
}

// A read with a time-out of one second.
struct impatient_read {
    explicit impatient_read(unsigned unit) : device(scsi_find_device(0, 0, unit))
    {
        // READ(10) of one block at address 0. The command points at members of this same object,
        // so the object must stay where it is and outlive the command.
        command = {device.get(), {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1}, 10, DMA_FROM_DEVICE, &list, 1, 1};
    }

    scsi_device_ref device;
    // Has to stay ahead of the scatterlist: members are initialised in the order of declaration,
    // and the list takes the buffer's address.
    host::dma_buffer buffer{512};
    scatterlist list{buffer.data(), 512};
    scsi_cmnd command;
};

TEST(HostResets, AnOverdueCommandThatComesByItselfIsNotReset)
{
    rig r({.disks = 1});
    const unsigned unit = visible_volume({.drives = {0}});
    const bytes data = random_blocks(1, 1);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

    impatient_read read(unit);
    // The read is overdue after 1 s and answered after 3.5 s. In between the abort is tried and
    // fails, and the answer must arrive before the error handler goes on to a reset.
    r.disk(0).answer_late(3500 * NS_PER_MS);
    scsi_execute(&read.command);
    r.disk(0).answer_late(0);
    EXPECT_EQ(read.command.result, 0u);
    EXPECT_TRUE(same_blocks(read.buffer.span(), data));
    EXPECT_TRUE(r.logged("abort for overdue command 0x28 failed"));
    EXPECT_FALSE(r.logged("LUN Reset from host"));
}

// The reset waits until the firmware has given up the disk.
TEST(HostResets, AnOverdueCommandIsHandedBackByTheResetOfItsVolume)
{
    rig r({.disks = 1});
    impatient_read read(visible_volume({.drives = {0}}));
    r.disk(0).go_silent(machine::disk::silence::for_good);
    scsi_execute(&read.command);
    // A check condition and no abandoned command mean that the firmware itself ended the read, so
    // its buffer is free again.
    EXPECT_EQ(read.command.status(), SCSI_STATUS_CHECK_CONDITION);
    EXPECT_FALSE(read.command.abandoned);
    // The abort is reported as successful only after the reset, because it is the reset that
    // brings the command back.
    EXPECT_TRUE(logged_in_order(r, {"LUN Reset from host for unit U00", "Device has been successfully reset",
                                    "abort for overdue command 0x28 succeeded"}));
}

// The kernel sets the controller no limit for its commands, because it resets a silent device itself.
TEST(HostResets, AnOpticalDriveThatLosesACommandIsResetAndStopsNoVolume)
{
    // Declared before the rig, so the drive outlives the machine it is plugged into.
    machine::atapi_drive optical;
    rig r({.disks = 1, .load = false});
    r.plug(1, optical);
    r.load();
    const unsigned unit = visible_volume({.drives = {0}});
    std::atomic<unsigned> left = 1;
    optical.on_command([&](const machine::ata_command &) {
        return machine::fault{.kind = left && left-- ? machine::fault::lost : machine::fault::none};
    });

    const thread kernel("kernel", [] {
        const scsi_device_ref device = scsi_find_device(0, 1, 0);
        scsi_cmnd test{device.get(), {SCSI_TEST_UNIT_READY}, 6, DMA_NONE, nullptr, 0, 10};
        scsi_execute(&test);
    });
    // The flush must start only once the drive has swallowed its command; before that there is
    // nothing that could hold it up.
    ASSERT_TRUE(eventually([&] { return left == 0; }));
    const thread server("server", [=] { EXPECT_TRUE(ok(host::flush_volume(unit))); });
    // The limit is far shorter than the 60 allowed to the kernel's own command, so a volume that
    // stands still until the optical drive has been reset fails here.
    EXPECT_TRUE(eventually([&] { return server.finished(); }, 5));
    EXPECT_TRUE(eventually([&] { return kernel.finished(); }, 60));
    r.pull(1);
}

TEST(HostResets, CommandsToAControllerThatHasLockedUpAreGivenUp)
{
    rig r({.disks = 1});
    // The volume and the read are set up first, since a controller that has locked up can no
    // longer create a volume.
    impatient_read read(visible_volume({.drives = {0}}));
    r.expect_lockup();
    EXPECT_FALSE(host::ciss(host::CONTROLLER_LUN, {{SCSI_DROP_DEAD, 0, 0, 0, 0, 0}}));

    scsi_execute(&read.command);
    EXPECT_EQ(read.command.host_byte(), DID_TIME_OUT);
    // Unlike the read from the silent disk above, nobody hands this one back: the host gives it
    // up, and the controller may still hold its addresses.
    EXPECT_TRUE(read.command.abandoned);

    // The unload comes back, and has freed nothing under the tasks that are stuck.
    EXPECT_NE(unload_module(), "");
    EXPECT_TRUE(r.logged("leaving their memory allocated"));
    EXPECT_EQ(take_kernel_faults().size(), 1u);
}

}  // namespace
}  // namespace tarvo::test
