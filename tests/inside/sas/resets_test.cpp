// Resets of SAS disks that end otherwise than they should, and phys that are switched off under them.
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/io_path.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using enum sas_port::reset_end;

// Attaches both disks in its constructor, so a rig made after it finds them at its start. The
// disks are declared before the port, so they exist before it and are destroyed after it. Tests
// unpack the three members by position, so their order matters there too.
struct port_with_mirror {
    port_with_mirror()
    {
        port.attach(disk, 2);
        port.attach(mirror, 3);
    }

    sas_disk disk, mirror;
    sas_port port;
    // Static, so it does not count as a member when the struct is unpacked into three names.
    static inline const host::volume_request VOLUME = {.level = raid_level::raid1, .drives = {2, 3}};
};

// A script for the disk. Its next reset ends it.
auto losing_commands(const sas_disk &disk)
{
    // The reset count is taken when the script is made, so earlier resets do not end it. Made at a
    // count of 1, it loses commands until the count is 2, then returns no answer of its own and
    // leaves the command to the disk. It keeps a reference to the disk, which must outlive it.
    return [&disk, before = disk.resets](const sas_command &) {
        return disk.resets == before ? std::optional(sas_answer{.lost = true}) : std::nullopt;
    };
}

TEST(Resets, ADiskThatNoResetBringsBackIsFailedAndOneThatComesBackLateServesOn)
{
    // How the resets end, one after the other, and whether the disk is kept. A good end at the
    // second or third attempt saves it, while three bad ones in a row lose it.
    const struct {
        std::deque<sas_port::reset_end> ends;
        bool stays;
    } cases[] = {
        {{failed, done}, true},
        {{unanswered, unanswered, done}, true},
        {{failed, unanswered, done}, true},
        {{failed, failed, failed}, false},
        {{unanswered, unanswered, unanswered}, false},
    };
    for (const auto &each : cases) {
        in_own_process([&] {
            SCOPED_TRACE(&each - cases);
            port_with_mirror attached;
            auto &[disk, mirror, port] = attached;
            rig r(NO_SATA_DISKS);
            filled_volume volume(attached.VOLUME);

            // The volume is already filled, so only the refill below meets lost commands. Both
            // settings change under one lock, so no command can be lost before the ends of the
            // resets are planned.
            locked([&] {
                port.next_resets = each.ends;
                disk.script = [lose = losing_commands(disk)](const sas_command &command) {
                    return command.opcode() == SCSI_INQUIRY ? std::nullopt : lose(command);
                };
            });
            volume.refill(1);
            EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
            // An empty queue shows that each planned end was used: the disk was not given up
            // before its last attempt. The data has to be right in either case, since the mirror
            // still holds it.
            EXPECT_TRUE(locked([&] { return port.next_resets.empty(); }));
            EXPECT_TRUE(reaches_state(volume.unit, each.stays ? VOL_OK : VOL_DEGRADED));
            volume.refill(2);
            EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
        });
    }
}

// The commands of a disk that the host runs itself are aborted first, as the host's driver expects.
TEST(Resets, ADiskThatTheHostRunsItselfIsResetWhenTheAbortOfItsTaskSetDoesNotHelp)
{
    for (const auto end : {failed, unanswered}) {
        in_own_process([&] {
            SCOPED_TRACE(end == failed ? "it leaves commands" : "it is never answered");
            sas_disk disk;
            sas_port port;
            port.attach(disk, 2);
            rig r(NO_SATA_DISKS);
            // Changed only once the rig is up. From here the host addresses the drive itself, with
            // no volume between them.
            IoPathVars.all_connectors_raid = 0;
            IoPathVars.all_connectors_hba = 1;
            locked([&] {
                // There is one planned end, and it is for the abort of the task set. The reset
                // that follows finds the queue empty, raises the disk's reset count and so ends
                // the script.
                port.next_resets = {end};
                disk.script = losing_commands(disk);
            });

            // The result of the first command is ignored, since it is the one that gets lost. The
            // same command must succeed once the disk has been reset.
            const host::command test{.cdb = {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}};
            (void)host::ciss(host::drive_lun(2), test);
            EXPECT_TRUE(r.logged("D002 p0: AbortTaskSet on timeout"));
            EXPECT_TRUE(locked([&] { return port.next_resets.empty(); }));
            EXPECT_TRUE(ok(host::ciss(host::drive_lun(2), test)));
        });
    }
}

TEST(Resets, ADiskIsServedAgainThoughAResetThatSomebodyAskedForIsNeverAnswered)
{
    // Three ways to ask for a reset or an abort. The lambdas capture nothing, so they convert to
    // plain function pointers and fit in one table.
    pal_status (*const kinds[])(u32) = {
        [](u32 drive) { return PAL_API_ResetLU(drive, PAL_ACTIVE_PATH, 0); },
        [](u32 drive) { return PAL_API_DeviceITNexusReset(drive, PAL_ACTIVE_PATH); },
        [](u32 drive) { return PAL_API_AbortTaskSet(drive, PAL_ACTIVE_PATH, 0); },
    };
    in_own_process([&] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 2);
        rig r(NO_SATA_DISKS);
        for (const auto reset : kinds) {
            // The request and the look at the device state share one lock, so the state is seen
            // before anything can clear it.
            locked([&] {
                port.next_resets = {unanswered};
                EXPECT_EQ(reset(2), PAL_SUCCESS);
                EXPECT_TRUE(pal_device(2).DevState & (DEV_RESETTING | DEV_ABORTING_TASK_SET));
            });
            // The state has to return to zero within 20 seconds though no answer comes. The next
            // kind is asked for only after that, so it starts from an idle device.
            EXPECT_TRUE(eventually([] { return !pal_device(2).DevState.get(); }, 20));
        }
    });
}

TEST(Resets, ADiskThatHasLostACommandIsResetOnceItsExpanderHasReconfiguredItself)
{
    in_own_process([] {
        sas_expander box;
        sas_disk disk;
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(box, 0);
        port.attach(disk, box, 1);
        wait_for_hot_plug();
        const u32 drive = port.index_of(disk);
        // One drive without redundancy: the writes can finish only through this disk, so the
        // writer ends only if the disk is served again.
        filled_volume volume({.level = raid_level::raid0, .drives = {drive}});
        locked([&] { disk.script = losing_commands(disk); });
        const thread writer("writer", [&] { volume.refill(2); });
        // Gives the writer time to have a command lost before the expander begins 70 seconds of
        // reconfiguring. The limit of 200 seconds below covers that time and the recovery after
        // it.
        msleep(500);
        port.reconfigure(box, 70 * NS_PER_SECOND);
        EXPECT_TRUE(eventually([&] { return writer.finished(); }, 200));
    });
}

// The port may know better than to take the link from a disk.
TEST(PhySettings, ADiskWhosePhyIsSwitchedOffIsHeldAndThenGoneOrServedOn)
{
    for (const bool leaves : {false, true}) {
        in_own_process([&] {
            SCOPED_TRACE(leaves ? "it leaves" : "it stays");
            port_with_mirror attached;
            auto &[disk, mirror, port] = attached;
            rig r(NO_SATA_DISKS);
            filled_volume volume(attached.VOLUME);

            in_task([] {
                // The map has one bit for each phy, so 1 << 2 selects phy 2, where the disk is
                // attached. The mirror on phy 3 is left alone.
                const pal_phy_setting off = {.phy_map = 1 << 2, .control = 0x1000};
                EXPECT_EQ(PAL_API_SetAdapterPhy(0, &off), PAL_SUCCESS);
            });
            const thread writer("writer", [&] { volume.refill(2); });
            msleep(1000);
            // After a second the write must still be waiting, neither failed nor finished on the
            // mirror alone. What happens next depends on whether the disk is really detached.
            EXPECT_FALSE(writer.finished());
            if (leaves)
                port.detach(disk);
            EXPECT_TRUE(eventually([&] { return writer.finished(); }, 20));
            EXPECT_TRUE(volume.is_whole(leaves ? VOL_DEGRADED : VOL_OK));
            if (leaves) {
                // The disk missed the second fill while it was away, so the volume must bring it
                // up to date before it counts as whole again.
                port.attach(disk, 2);
                EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
                EXPECT_TRUE(volume.is_whole());
            }
        });
    }
}

}  // namespace
}  // namespace tarvo::test
