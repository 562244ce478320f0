// Whatever a disk or its link does, each request ends exactly once and with the outcome that it deserves.
#include <set>

#include "driver/raid_resources.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/ports/pal_ahci/ahci_queue.h"
#include "firmware/ports/pal_ahci/ahci_recovery.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/ris.h"
#include "tests/inside/drive_bench.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::board;
using machine::fault;
using silence = machine::sata_device::silence;

constexpr u32 UNREADABLE = ending(IOP_SCSI_STATUS, SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR);
constexpr u32 ABORTED = ending(IOP_SCSI_STATUS, SENSE_ABORTED_COMMAND);
constexpr u32 BROKEN = ending(IOP_SCSI_STATUS, SENSE_HARDWARE_ERROR, ASC_INTERNAL_TARGET_FAILURE);
constexpr u32 AFTER_COM_RESET = ending(IOP_BUS_RESET);
constexpr u32 AFTER_DEVICE_RESET = ending(IOP_DEVICE_RESET);
constexpr u32 TIMED_OUT = ending(IOP_COMMAND_TIMEOUT);  // left to the Error task to repeat
constexpr u32 NO_ANSWER = ending(IOP_SELECTION_TIMEOUT);
constexpr u32 PULLED = ending(IOP_ABORTED);
constexpr u32 NOT_SENT = ending(IOP_NOT_SENT);

// Every drive gets so many reads and writes of so many blocks. One of the reads is the victim.
constexpr u64 COMMANDS = 48, BLOCKS = 4;
// Command i covers four blocks from i * 4 on and is a read when i is odd. 21 is odd, so the victim
// reads blocks 84 to 87, with the bad block 86 inside. An even factor would make it a write, and
// no mishap would strike.
constexpr u64 VICTIM_BLOCK = 21 * BLOCKS, BAD_BLOCK = VICTIM_BLOCK + 2;

// The sets are what check_outcome allows. Without retries a victim has to end in one of its own
// ways, and not well. If retry_cures is set, each command must end well once retries are allowed.
struct mishap {
    const char *name;

    // What happens when the victim's turn comes for the first time.
    std::function<fault(rig &, unsigned drive)> strike;

    std::set<u32> victim;      // how the victim may end without retries
    std::set<u32> bystanders;  // and how the others may end, if not well
    bool retry_cures;
    bool needs_queue = false;
    // False if the firmware may give the drive up. run_mishaps then accepts that it is absent and
    // brings it back.
    bool drive_survives = true;
};

// The fault carries no limit of its own; that it strikes a single time is due to the flag in arm.
fault once(fault::kind_type kind)
{
    return {.kind = kind};
}

const mishap mishaps[] = {
    {"an unreadable sector",
     [](rig &r, unsigned drive) {
         // The damage is done to the disk and lasts, so the command goes on untouched and meets
         // the bad block again whenever it is repeated.
         r.disk(drive).damage(BAD_BLOCK);
         return fault{};
     },
     {UNREADABLE},
     {},
     false},
    {"an aborted command", [](rig &, unsigned) { return once(fault::abort); }, {ABORTED}, {}, true},
    {"an error without a reason", [](rig &, unsigned) { return once(fault::no_reason); }, {ABORTED}, {}, true},
    {"an error with an old reason", [](rig &, unsigned) { return once(fault::old_reason); }, {ABORTED}, {}, true},
    {"an error without ERR", [](rig &, unsigned) { return once(fault::no_err_bit); }, {ABORTED}, {ABORTED}, true},
    {"a spoiled error log", [](rig &, unsigned) { return once(fault::spoiled_log); }, {ABORTED}, {ABORTED}, true},
    {"a device fault", [](rig &, unsigned) { return once(fault::device_fault); }, {BROKEN}, {}, false},
    {"a failed read of the error log",
     [](rig &r, unsigned drive) {
         // Copies of the handler share the flag, and exchange returns false to a single caller, so
         // just the first read of the log fails.
         r.disk(drive).on_command([struck = std::make_shared<std::atomic<bool>>()](const ata_command &command) {
             // A queued command may carry the same number as a block address, so it has to be
             // ruled out.
             const bool log_read = !command.is_queued() && command.lba == machine::ata::NCQ_ERROR_LOG;
             return log_read && !struck->exchange(true) ? once(fault::abort) : fault{};
         });
         return once(fault::abort);
     },
     {NO_ANSWER},
     {NO_ANSWER},
     true,
     true},
    {"an overflow, which a COMRESET cures",
     [](rig &, unsigned) { return once(fault::overflow); },
     {AFTER_COM_RESET},
     {AFTER_COM_RESET},
     true},
    {"a garbled FIS, which halts the port without a status",
     [](rig &, unsigned) { return once(fault::garbled); },
     {AFTER_COM_RESET},
     {AFTER_COM_RESET},
     true},
    {"a lost command",
     [](rig &, unsigned) { return once(fault::lost); },
     {TIMED_OUT},
     {TIMED_OUT, AFTER_DEVICE_RESET},
     false},
    {"silence that a COMRESET ends",
     [](rig &r, unsigned drive) {
         r.disk(drive).go_silent(silence::until_reset);
         return fault{};
     },
     {TIMED_OUT},
     {TIMED_OUT, AFTER_DEVICE_RESET},
     false},
    {"silence that no COMRESET ends",
     [](rig &r, unsigned drive) {
         r.disk(drive).go_silent(silence::for_good);
         return fault{};
     },
     {TIMED_OUT},
     {TIMED_OUT, AFTER_DEVICE_RESET, NO_ANSWER, NOT_SENT},
     false,
     false,
     false},
    {"a disk that is pulled",
     [](rig &r, unsigned drive) {
         r.pull(drive);
         return fault{};
     },
     {PULLED},
     {PULLED, NO_ANSWER, NOT_SENT},
     false,
     false,
     false},
};

// Adapters and disks that use the freedom which the standards leave them.
struct hardware {
    machine::ahci_traits adapters;
    machine::disk_traits disks;

    bool queues() const { return adapters.queues_commands && disks.queues_commands; }
};

// run_mishaps gets one of these six by seed, and other tests index only the first two or three, so
// their order matters. The first has the defaults. The last two cannot queue, one because of the
// adapter and one because of the disk, so the mishap that needs a queue is left out there.
const hardware kinds_of_hardware[] = {
    {},
    {.adapters = {.engine_stop_ns = 3 * NS_PER_MS,
                  .link_silence_ns = 8 * NS_PER_MS,
                  .link_training_ns = 2 * NS_PER_MS,
                  .device_ready_ns = 300 * NS_PER_MS},
     .disks = {.has_read_log_dma = false}},
    {.adapters = {.slots = 5, .tolerates_mixed_list = false, .link_training_ns = 5 * NS_PER_MS}},
    {.adapters = {.engine_stop_ns = 200 * NS_PER_US, .device_ready_ns = NS_PER_MS},
     .disks = {.queue_depth = 8, .settings_outlast_reset = false}},
    {.adapters = {.queues_commands = false, .link_silence_ns = NS_PER_MS}},
    {.disks = {.queues_commands = false}},
};

void arm(rig &r, unsigned drive, const mishap &what)
{
    r.disk(drive).on_command(
        [&r, drive, &what, struck = std::make_shared<std::atomic<bool>>()](const ata_command &command) {
            // Only a read that starts at the victim's block matches. The exchange comes last in
            // the condition, so other commands do not use up the flag, and a retry of the victim
            // finds it set and passes.
            return command.is_read() && command.lba == VICTIM_BLOCK && !struck->exchange(true) ? what.strike(r, drive)
                                                                                               : fault{};
        });
}

void check_outcome(rig &r, const drive_command &command, const mishap *what, bool retried)
{
    SCOPED_TRACE(testing::Message() << (what ? what->name : "a healthy disk") << ", block " << command.block);
    // This serves reads and writes alike: the blocks on the disk must equal the data that was read
    // or written. Any other ending has to reach the driver as a failure.
    if (command.ended == ENDED_WELL)
        EXPECT_TRUE(same_blocks(r.disk(command.drive).peek(command.block, BLOCKS), command.data()));
    else
        EXPECT_EQ(command.driver_status, STATUS_FAILED);

    std::set<u32> allowed = {ENDED_WELL};
    if (what && !(retried && what->retry_cures)) {
        // The victim's set replaces the good ending, while the bystanders' set is added to what is
        // allowed. A victim that is retried can also be hit like a bystander, so it gets both: for
        // a pulled disk PULLED, NO_ANSWER and NOT_SENT.
        if (command.block == VICTIM_BLOCK)
            allowed = what->victim;
        if (command.block != VICTIM_BLOCK || retried)
            allowed.insert(what->bystanders.begin(), what->bystanders.end());
    }
    EXPECT_TRUE(allowed.contains(command.ended)) << std::hex << command.ended;
    if (command.ended == UNREADABLE) {
        // The sense data must name block 86 itself, not 84, where the read began.
        EXPECT_EQ(command.sense_block, BAD_BLOCK);
    }
}

// Each mishap strikes a drive of its own, all at the same time. There are more of them than bays, so they take turns,
// and in most runs one drive is left in peace.
void run_mishaps(u64 seed, const hardware &kind, bool retried)
{
    constexpr unsigned DRIVES = 10;
    rig r({.disks = DRIVES, .seed = seed, .server = {.adapters = kind.adapters}, .traits = kind.disks});
    drive_bench bench;
    bench.retries = retried ? 2 : 0;

    const mishap *mishap_at[DRIVES] = {};
    for (unsigned drive = 0; drive < DRIVES; drive++) {
        // There are 14 mishaps, so the numbers run from 0 to 14, and 14 means none. With seed 6,
        // drive 0 gets number 6 and drive 8 gets (8 + 6) % 15 = 14, so it stays healthy.
        const unsigned number = (drive + seed) % (std::size(mishaps) + 1);
        r.disk(drive).poke(0, random_blocks(COMMANDS * BLOCKS, drive));
        r.disk(drive).answer_late(NS_PER_MS);
        // The entry is set only if the drive is armed, so a drive whose mishap is left out for
        // want of a queue is judged as a healthy one.
        if (number < std::size(mishaps) && (kind.queues() || !mishaps[number].needs_queue))
            arm(r, drive, *(mishap_at[drive] = &mishaps[number]));
    }

    std::vector<const drive_command *> commands;
    for (u64 i = 0; i < COMMANDS; i++)
        for (unsigned drive = 0; drive < DRIVES; drive++)
            commands.push_back(i % 2 ? &bench.read(drive, i * BLOCKS, BLOCKS)
                                     : &bench.write(drive, i * BLOCKS, random_blocks(BLOCKS, 1000 * drive + i + 99)));
    bench.wait();
    for (const drive_command *command : commands)
        check_outcome(r, *command, mishap_at[command->drive], retried);

    // No port is left stuck, and a disk that was pulled, or given up for its silence, can come back.
    for (unsigned drive = 0; drive < DRIVES; drive++) {
        SCOPED_TRACE(mishap_at[drive] ? mishap_at[drive]->name : "a healthy disk");
        // The disk is in its bay but the firmware has given it up, which is allowed only for a
        // mishap that a drive need not survive. Its silence is ended, and it is pulled so that the
        // next step can plug it in anew.
        if (r.server().device(drive) && !drive_params[drive].drive_present) {
            ASSERT_TRUE(mishap_at[drive] && !mishap_at[drive]->drive_survives);
            r.disk(drive).go_silent(silence::no);
            r.pull(drive);
        }
        if (!r.server().device(drive)) {
            ASSERT_TRUE(eventually([&] { return !pal_device(drive).DevPresStatus; }));
            r.plug(drive, r.disk(drive));
            ASSERT_TRUE(eventually([&] { return drive_params[drive].drive_present != 0; }));
        } else if (mishap_at[drive] && !mishap_at[drive]->drive_survives) {
            // Here the firmware still counts the drive as present. The read, whose ending is not
            // checked, gives it a reason to reset the disk, and that ends the silence.
            r.disk(drive).go_silent(silence::until_reset);
            bench.wait(bench.read(drive, 0));
        }
        // Block 5000 lies beyond the 48 * 4 = 192 blocks used above, so nothing written earlier
        // can make this check pass.
        EXPECT_EQ(bench.wait(bench.write(drive, 5000, random_blocks(1, drive))).ended, ENDED_WELL);
        EXPECT_TRUE(same_blocks(r.disk(drive).peek(5000), random_blocks(1, drive)));
    }
}

TEST(DriveFaults, EachRequestEndsOnceAndRightlyOnAnyHardwareThatFollowsTheStandard)
{
    constexpr size_t KINDS = std::size(kinds_of_hardware);
    for (const u64 seed : seeds(4 * KINDS)) {
        SCOPED_TRACE(command_to_repeat(seed));
        // The seed picks the kind and whether to retry: seed 8 gives kind 8 % 6 = 2 and 8 / 6 % 2
        // = 1, so with retries, while seed 2 gives the same kind without them.
        in_own_process([&] { run_mishaps(seed, kinds_of_hardware[seed % KINDS], seed / KINDS % 2); });
    }
}

// A server whose devices reach memory through a translation may have no room in it for a moment.
TEST(HostBuffers, ThatCannotBeMappedForTheAdapterAreTriedAgain)
{
    in_own_process([] {
        rig r({.disks = 1});
        const filled_volume volume({.drives = {0}});
        drvr_raid_resource_inf.flags |= RESOURCE_DELAYED_SG_MAPPING;
        unsigned mappings = 0;
        // The && keeps other calls from being counted. The 2nd, 7th and 12th mapping fail, and so
        // on by fives, and since failures count too, the attempt after a failed one gets through.
        set_failure_hook([&](std::string_view call) { return call == "dma_map_single" && ++mappings % 5 == 2; });
        EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
        const bytes data = random_blocks(64, 7);
        EXPECT_TRUE(ok(host::write_blocks(volume.unit, 0, data)));
        EXPECT_TRUE(volume_holds(volume.unit, 0, data));
        EXPECT_TRUE(r.logged("Failed to map scatter/gather list"));
        // The hook refers to the local counter, so it has to be taken out before the counter goes.
        set_failure_hook(nullptr);
    });
}

TEST(DriveFaults, AFailedCommandThatIsNotQueuedLeavesThePortWorking)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;

        // The address of this block looks like a packet device's signature.
        machine::disk &disk = r.new_disk(0xEC0000);
        r.plug(1, disk);
        ASSERT_TRUE(eventually([] { return drive_params[1].drive_present != 0; }));
        // From the lowest up, the bytes of this address are 0x01, 0x14 and 0xEB. It is the second
        // of the eight blocks that the verify covers.
        disk.damage(0xEB1401);
        const drive_command &before = bench.read(1, 1);
        const drive_command &verify = bench.send(1, block_cdb(SCSI_VERIFY_10, 0xEB1400, 8));
        const drive_command &after = bench.read(1, 2);
        bench.wait();
        EXPECT_EQ(verify.ended, UNREADABLE);
        EXPECT_EQ(verify.sense_block, 0xEB1401u);
        EXPECT_EQ(before.ended, ENDED_WELL);
        EXPECT_EQ(after.ended, ENDED_WELL);

        // From here on the disk refuses each SMART command, and LOG SENSE is expected to end as
        // aborted because it depends on one.
        disk.on_command([](const ata_command &command) {
            return command.opcode == machine::ata::SMART ? once(fault::abort) : fault{};
        });
        EXPECT_EQ(bench.run(1, {SCSI_LOG_SENSE, 0, 0x6F, 0, 0, 0, 0, 0, 24, 0}, 24).ended, ABORTED);
        EXPECT_EQ(bench.wait(bench.read(1, 3)).ended, ENDED_WELL);
    });
}

// The bay is never seen empty, or only for a moment.
TEST(DriveFaults, NoWriteForADiskReachesTheOneThatTakesItsPlace)
{
    for (const u64 seed : seeds(8)) {
        SCOPED_TRACE(command_to_repeat(seed));
        in_own_process([&] {
            const board kind = seed % 2 ? board::split_6_4 : board::lone_ahci6;
            rig r({.disks = 2,
                   .seed = seed,
                   .server = {.kind = kind, .adapters = kinds_of_hardware[seed / 2 % 2].adapters}});
            drive_bench bench;
            bench.retries = 2;
            machine::disk &successor = r.new_disk();
            // With answers this late, the writes are still under way when the disk is pulled.
            r.disk(0).answer_late(50 * NS_PER_MS);

            std::vector<const drive_command *> writes;
            for (u64 block = 0; block < 60; block++)
                writes.push_back(&bench.write(0, block, random_blocks(1, block)));
            r.pull(0);
            if (seed > 4)
                sleep_ns(random_below(100 * NS_PER_US));
            r.plug(0, successor);
            bench.wait();

            for (const drive_command *write : writes)
                EXPECT_EQ(write->driver_status, STATUS_FAILED) << write->block;
            ASSERT_TRUE(eventually([] { return drive_params[0].drive_present != 0; }));
            // A new disk reads as zeros, so a single stray write would show, also one sent again
            // by the two retries.
            EXPECT_TRUE(same_blocks(successor.peek(0, 60), bytes(60 * BLOCK_BYTES)));
            EXPECT_EQ(bench.wait(bench.write(0, 9, random_blocks(1, 9))).ended, ENDED_WELL);
            EXPECT_TRUE(same_blocks(successor.peek(9), random_blocks(1, 9)));
        });
    }
}

TEST(DriveFaults, ABouncingConnectorEndsWithTheDiskAtItsIndexAndIoRunning)
{
    for (const u64 seed : seeds(6)) {
        SCOPED_TRACE(command_to_repeat(seed));
        in_own_process([&] {
            rig r({.disks = 2, .seed = seed, .server = {.adapters = kinds_of_hardware[seed % 3].adapters}});
            drive_bench bench;
            // The pauses range from none to 700 ms, so a change can meet the handling of the one
            // before it at different stages.
            constexpr u64 pauses_ns[] = {0, 20 * NS_PER_US, 3 * NS_PER_MS, 40 * NS_PER_MS, 700 * NS_PER_MS};

            std::vector<const drive_command *> reads;
            for (u64 bounce = 0; bounce < 12; bounce++) {
                reads.push_back(&bench.read(1, bounce));
                r.pull(0);
                sleep_ns(pauses_ns[random_below(std::size(pauses_ns))]);
                r.plug(0, r.disk(0));
                sleep_ns(pauses_ns[random_below(std::size(pauses_ns))]);
            }
            // The ring also looks empty before the last change has been reported, so its pointers
            // are compared only after a second.
            sleep_ns(NS_PER_SECOND);
            ASSERT_TRUE(eventually([] { return PALEvtQRdPtr == PALEvtQWrPtr; }, 300));
            bench.wait();

            for (const drive_command *read : reads)
                EXPECT_EQ(read->ended, ENDED_WELL);
            EXPECT_EQ(PALMGR.DevCount, 2u);
            ASSERT_TRUE(drive_params[0].drive_present);
            EXPECT_EQ(bench.wait(bench.read(0, 0)).ended, ENDED_WELL);
        });
    }
}

TEST(DriveFaults, ALooseConnectorDoesNotFillTheRingOfEventsWhileTheTaskIsBusy)
{
    in_own_process([] {
        rig r({.disks = 2});
        drive_bench bench;

        r.plug(2, r.new_disk());  // which is left alone for ten seconds
        // Each round is a removal and an arrival, so an entry for each of them would need twice
        // the slots that the ring has.
        for (u32 bounce = 0; bounce < PAL_EVENT_RING_SLOTS; bounce++) {
            r.pull(0);
            sleep_ns(NS_PER_MS);
            r.plug(0, r.disk(0));
            sleep_ns(NS_PER_MS);
        }
        ASSERT_TRUE(eventually([] { return PALEvtQRdPtr == PALEvtQWrPtr && drive_params[0].drive_present; }, 300));
        EXPECT_EQ(PALMGR.DevCount, 3u);
        EXPECT_EQ(bench.wait(bench.read(0, 0)).ended, ENDED_WELL);
    });
}

TEST(DriveFaults, ARemovalThatIsDroppedDoesNotHoldTheOtherDrivesForGood)
{
    in_own_process([] {
        rig r({.disks = 2});
        drive_bench bench;

        // The arrival keeps the event task busy while the removal is queued and events are suspended behind it.
        r.plug(2, r.new_disk());
        // The pause lets the event task get to work on the arrival, so the removal stays queued
        // behind it until events are suspended.
        sleep_ns(NS_PER_SECOND);
        r.pull(0);
        ASSERT_TRUE(eventually([] { return PALHotRemovedEventCount != 0; }));
        disable_hot_plug_events = HOT_PLUG_SUSPENDED;

        // The count must fall to 0 although the removal is not carried out, or the I/O of the
        // other drives would go on waiting for it.
        EXPECT_TRUE(eventually([] { return PALHotRemovedEventCount == 0; }));
        EXPECT_EQ(disable_hot_plug_events, HOT_PLUG_SUSPENDED | HOT_PLUG_EVENT_DROPPED);
        EXPECT_EQ(bench.wait(bench.read(1, 0)).ended, ENDED_WELL);
    });
}

// The firmware can reset a disk as soon as that is in its table, which is before its port has been told so.
TEST(DriveFaults, ADiskThatIsResetTheMomentItArrivesIsRebuilt)
{
    in_own_process([] {
        rig r({.disks = 2});
        const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        r.pull(1);
        ASSERT_TRUE(reaches_state(volume.unit, VOL_DEGRADED));

        auto &adapter = *static_cast<pal_root *>(PALRoot[0].ProtocolRootPtr.get());
        // The original function is kept in a static because its replacement captures nothing. It
        // is called first, so that the disk is in the table when the reset comes.
        static const auto set_event = adapter.vcallout.set_event;
        adapter.vcallout.set_event = [](pal_evt *event) {
            set_event(event);
            EXPECT_EQ(PAL_API_ResetDevice(1, PAL_ACTIVE_PATH), PAL_SUCCESS);
        };
        r.plug(1, r.new_disk());
        EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
        EXPECT_TRUE(r.logged("PALResetDevice: D001"));
    });
}

// The disk answers again before it has been missed, but has lost what was in its cache.
TEST(DriveFaults, ADiskThatLosesItsPowerForAMomentIsBroughtUpToDateAlsoWhenItIsResetJustThen)
{
    for (const u64 seed : seeds(3)) {
        SCOPED_TRACE(command_to_repeat(seed));
        in_own_process([&] {
            rig r({.disks = 2, .seed = seed});
            filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
            r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_WRITE_CACHE_ON.bits));
            // The cache must be on before the write, or the data would already be on the medium
            // and the loss of power would cost nothing.
            ASSERT_TRUE(eventually([&] { return r.disk(1).write_cache_enabled(); }));
            mirror.data = random_blocks(384, 2);
            ASSERT_TRUE(ok(host::write_blocks(mirror.unit, 0, mirror.data)));

            AhciPortInfo &port = adapter_of(static_cast<pal_root *>(PALRoot[0].ProtocolRootPtr.get()))->ports[1];
            {
                // While this is held the port's interrupt is kept out, so the reset comes before
                // the firmware has noticed the pull. The port is stopped before the COMRESET, as
                // AHCI demands, and started again before the block ends.
                const ahci_critical_section before_the_interrupt(port);
                r.pull(1);
                AhciStopPort(port);
                AhciComReset(port);
                StartCommandListProcessing(port);
            }
            r.plug(1, r.disk(1));
            EXPECT_TRUE(eventually([&] { return bool(same_blocks(r.disk(1).peek(0, 384), mirror.data)); }));
            EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
        });
    }
}

TEST(DriveFaults, ADiskIsTakenInWhileAnotherIsBusyAtTheIndexOfItsBay)
{
    in_own_process([] {
        rig r({.disks = 2});
        drive_bench bench;
        // This puts the disk of bay 1 at index 2, so that index is taken when a disk arrives in
        // bay 2.
        PAL_MGR_MoveDevice(1, 2);
        r.disk(1).answer_late(15 * NS_PER_SECOND);
        const drive_command &slow = bench.read(2, 0);

        // The newcomer cannot have the index of its bay and is expected at the first one after the
        // persistent entries.
        const u32 first_spare_index = PALMGR.PersistentEntries;
        r.plug(2, r.new_disk());
        ASSERT_TRUE(eventually([=] { return drive_params[first_spare_index].drive_present != 0; }));
        // No completion yet means that the new disk was taken in while the slow read was still
        // under way, not after its 15 seconds.
        EXPECT_EQ(slow.completions, 0u);
        r.disk(1).answer_late(0);
    });
}

}  // namespace
}  // namespace tarvo::test
