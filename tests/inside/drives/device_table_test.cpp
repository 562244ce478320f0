// Which index a reported device gets, and what happens to its I/O as its paths come and go.
#include <optional>
#include <utility>

#include "firmware/base/wire.h"
#include "firmware/ports/pal/io_freeze.h"
#include "firmware/ports/pal/links/expander_events.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_api.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/device_lookup.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

// A controller with ten phys and no disks, into whose table a test reports SAS devices as a port driver would.
class topology {
public:
    static constexpr u16 BAYS = 4;  // of each expander, behind the phys after its first

    rig r{{.disks = 0}};

    // Expanders of one box differ in the last digit of their address.
    u32 add_expander(u64 address, unsigned phy, u32 parent = PAL_NO_DEVICE)
    {
        pal_dev_base_info description = describe(PAL_DEV_EXP, address, phy, parent);
        // Phy 0 leads up to the parent and the four after it are bays, so an expander has 5 phys
        // and the tests attach its drives at phys 1 to 4.
        description.NumPhys = 1 + BAYS;
        description.PhyRouteAttr[0] = ROUTE_SUBTRACTIVE;
        std::fill_n(description.NegLinkRate, description.NumPhys, LINK_RATE_6G);
        return PAL_MGR_AddDevice(&description);
    }

    // The index comes from the table, not from the caller. Addresses that differ only in the last
    // digit, such as DRIVE and DRIVE + 1, are two ports of one drive: the second report adds a
    // path at the index of the first.
    u32 add_drive(u64 address, unsigned phy, u32 parent = PAL_NO_DEVICE, pal_device_type type = PAL_DEV_SAS)
    {
        pal_dev_base_info description = describe(type, address, phy, parent);
        return PAL_MGR_AddDevice(&description);
    }

    // The tests look at the outcome straight after this call, so they rely on the event having
    // been handled when it returns. Mode 0 takes back BROADCAST_ENTERS_RF_MODE.
    static void broadcast(u32 expander, u8 mode)
    {
        pal_evt event = pal_event_for_device(PAL_EVT_EXPANDER_BROADCAST, expander);
        event.EventSpecific.broadcast.mode = mode;
        PAL_MGR_SetEvent(&event);
    }

private:
    pal_dev_base_info describe(pal_device_type type, u64 address, unsigned phy, u32 parent)
    {
        pal_dev_base_info description = {.DeviceType = type, .NumHops = 1, .NumPhys = 2, .PALRootPtr = &PALRoot[0]};
        store_be64(description.WWN, address);
        description.DevPhyMap.set(0);
        description.ParentPhyMap.set(phy);
        // Each report gets a new handle, from 0x1001 on, even for an address that was reported
        // before, so a returning device cannot be recognised by its handle.
        description.Handle = ++handles_;
        // Path 0 of the parent is read here, so the parent has to be in the table already. A drive
        // behind an expander at one hop gets 1 + 1 = 2 hops.
        if (parent != PAL_NO_DEVICE) {
            description.NumHops += pal_device(parent).Path[0].NumHops;
            description.ParentHandle = pal_device(parent).Path[0].Handle;
        }
        return description;
    }

    pal_handle handles_ = 0x1000;
};

constexpr u64 BOX_A = 0x5000'0000'0000'0A00, BOX_B = 0x5000'0000'0000'0B00, DRIVE = 0x5000'C500'0000'0000;

bool frozen(u32 index)
{
    return pal_device(index).DevState.has(DEV_FROZEN);
}

TEST(DeviceTable, DrivesGetTheIndexOfTheirPhyOrBayAndKeepItWhenTheirExpanderReturns)
{
    in_own_process([] {
        topology t;
        EXPECT_EQ(t.add_drive(DRIVE, 7), 7u);
        const u32 first = t.add_expander(BOX_A, 0);
        const u32 second = t.add_expander(BOX_B, 1);
        // Expanders are numbered downwards in the order of their arrival, away from the indexes of
        // the drives.
        ASSERT_EQ(first, 26u);
        ASSERT_EQ(second, 25u);
        // The bays follow the ten phys of the controller, four for each expander in order of
        // arrival: phy 3 of the first gives 10 + (3 - 1) = 12, phy 1 of the second 10 + 4 + (1 -
        // 1) = 14.
        EXPECT_EQ(t.add_drive(DRIVE + 0x10, 3, first), 12u);
        EXPECT_EQ(t.add_drive(DRIVE + 0x20, 1, second), 14u);
        EXPECT_EQ(PAL_API_GetAttachedDevHandle(first, 3, 0), pal_device(12).Path[0].Handle);
        EXPECT_EQ(PAL_API_GetAttachedDevHandle(first, 2, 0), PAL_UNKNOWN_DEVICE_HANDLE);
        EXPECT_EQ(PAL_API_GetAttachedDevHandle(first, 0, 0), PAL_CONTROLLER_HANDLE);

        // The assignment is saved while the expander is still in the table. The box then returns
        // at phy 2 instead of 0 and with a new handle, and must still get its old index, and its
        // drive 12 again.
        PAL_API_SavePersistentExpInfo(first);
        PAL_MGR_RemoveDevice(12, PAL_ALL_PATHS, false);
        PAL_MGR_RemoveDevice(first, PAL_ALL_PATHS, false);
        EXPECT_EQ(t.add_expander(BOX_A, 2), first);
        EXPECT_EQ(t.add_drive(DRIVE + 0x10, 3, first), 12u);
        EXPECT_EQ(PALMGR.DevCount, 5u);
    });
}

TEST(DeviceTable, AFullTableRefusesTheDeviceAndSaysSo)
{
    in_own_process([] {
        topology t;
        u32 expanders = 0;
        // The shift leaves the last digit alone, so each expander is a box of its own and none is
        // the partner of another. The loop ends at the first refusal, which is not counted.
        while (t.add_expander(BOX_A + (expanders << 16), expanders) != PAL_NO_DEVICE)
            expanders++;

        EXPECT_EQ(expanders, PAL_TOP_MGMT_INDEX + 1 - PALMGR.ExpInfoStartIndex);
        EXPECT_EQ(PALMGR.DevCount, expanders);
        EXPECT_TRUE(PALMGR.Flags.has(PALMGR_DEVICE_DROPPED));
        EXPECT_TRUE(t.r.logged("Drive Indices overflow!!"));

        // The bays that came too late have no index, and must not be given one of an expander.
        for (u32 expander = PALMGR.MgmtDevEndIndex; expander <= PAL_TOP_MGMT_INDEX; expander++) {
            for (unsigned phy = 1; phy <= topology::BAYS; phy++) {
                // The address differs for each expander and phy and keeps 0 as its last digit, so
                // no drive is taken for the second port of another.
                const u32 index = t.add_drive(DRIVE + (expander << 16) + (phy << 4), phy, expander);
                EXPECT_TRUE(index < PALMGR.MgmtDevEndIndex || index == PAL_NO_DEVICE) << index;
            }
            EXPECT_EQ(pal_device(expander).PathsPresent, 1);
        }
    });
}

TEST(DeviceTable, IoMovesToTheOtherPathOfARedundantBoxAndStopsOnlyWhenBothAreBlocked)
{
    in_own_process([] {
        topology t;
        const u32 modules[] = {t.add_expander(BOX_A, 0), t.add_expander(BOX_A + 1, 1)};
        EXPECT_EQ(PAL_API_GetMirrorExpIndex(modules[1]), modules[0]);
        const u32 dual = t.add_drive(DRIVE, 1, modules[0]);
        ASSERT_EQ(t.add_drive(DRIVE + 1, 1, modules[1]), dual);
        // This drive has no second path, so it cannot escape when modules[0] is blocked.
        const u32 single = t.add_drive(DRIVE + 0x10, 2, modules[0]);

        topology::broadcast(modules[0], BROADCAST_ENTERS_RF_MODE);
        EXPECT_EQ(active_path(pal_device(dual)).ParentDevIndex, modules[1]);
        EXPECT_FALSE(frozen(dual));

        // No time-out ends this kind of freeze.
        topology::broadcast(modules[1], BROADCAST_ENTERS_RF_MODE);
        sleep_ns(14 * NS_PER_SECOND);
        EXPECT_TRUE(frozen(dual) && frozen(single));

        // One free module is enough: the first comes back and both drives go on, though modules[1]
        // is still blocked.
        topology::broadcast(modules[0], 0);
        EXPECT_EQ(active_path(pal_device(dual)).ParentDevIndex, modules[0]);
        EXPECT_FALSE(frozen(dual) || frozen(single));
        topology::broadcast(modules[1], 0);
        // The count has to return to 0, which shows that the freezes taken above have all been
        // given back.
        EXPECT_EQ(PALMGR.IoFreezeOutstanding, 0u);

        PAL_MGR_RemoveDevice(dual, pal_device(dual).ActivePath, false);
        EXPECT_TRUE(path_is_present(pal_device(dual), pal_device(dual).ActivePath));
    });
}

TEST(DeviceTable, IoWaitsForAnExpanderInRfModeOnlyWhileNoOtherPathIsThere)
{
    in_own_process([] {
        topology t;
        const u32 modules[] = {t.add_expander(BOX_A, 0), t.add_expander(BOX_A + 1, 1)};
        const u32 drives[] = {t.add_drive(DRIVE, 1, modules[0]), t.add_drive(DRIVE + 0x10, 2, modules[0])};
        topology::broadcast(modules[0], BROADCAST_ENTERS_RF_MODE);
        EXPECT_TRUE(frozen(drives[0]) && frozen(drives[1]));

        for (unsigned i = 0; i < 2; i++) {
            // The second port arrives through the free module, which ends the freeze. For i = 1,
            // DRIVE + 0x11 at phy 2 joins DRIVE + 0x10.
            ASSERT_EQ(t.add_drive(DRIVE + 0x10 * i + 1, 1 + i, modules[1]), drives[i]);
            EXPECT_EQ(active_path(pal_device(drives[i])).ParentDevIndex, modules[1]);
            EXPECT_FALSE(frozen(drives[i]));

            // The active path is now the one through modules[1]. Once it is gone only the blocked
            // module is left, and the drive freezes a second time.
            PAL_MGR_RemoveDevice(drives[i], pal_device(drives[i]).ActivePath, false);
            EXPECT_TRUE(frozen(drives[i]));
        }
        topology::broadcast(modules[0], 0);
        EXPECT_FALSE(frozen(drives[0]) || frozen(drives[1]));
        EXPECT_EQ(PALMGR.IoFreezeOutstanding, 0u);
    });
}

TEST(DeviceTable, AnExpanderInRfModeHoldsTheDrivesOfAllBelowItWhateverTheirIndexes)
{
    in_own_process([] {
        topology t;
        const u32 moves = t.add_expander(BOX_A, 0), top = t.add_expander(BOX_B, 1);
        const u32 middle = t.add_expander(BOX_B + 0x10000, 2, top);
        // This frees a high index, which the expander at the bottom then takes, so its index is
        // above that of its parent. Expanders added from the top down would have falling indexes,
        // and a single pass in that direction would find them all.
        PAL_MGR_RemoveDevice(moves, PAL_ALL_PATHS, false);
        const u32 lowest = t.add_expander(BOX_A, 2, middle);
        ASSERT_GT(lowest, middle);
        const u32 drives[] = {t.add_drive(DRIVE, 1, middle), t.add_drive(DRIVE + 0x10, 1, lowest)};

        topology::broadcast(top, BROADCAST_ENTERS_RF_MODE);
        EXPECT_TRUE(frozen(drives[0]) && frozen(drives[1]));
        topology::broadcast(top, 0);
        EXPECT_FALSE(frozen(drives[0]) || frozen(drives[1]));
        EXPECT_EQ(PALMGR.IoFreezeOutstanding, 0u);
    });
}

TEST(DeviceTable, AnExpanderFindsADriveThatHasMovedAlsoWhenItsOtherPathLeadsToTheController)
{
    in_own_process([] {
        topology t;
        const u32 expander = t.add_expander(BOX_A, 0);
        const u32 drive = t.add_drive(DRIVE, 7);
        ASSERT_EQ(t.add_drive(DRIVE + 1, 1, expander), drive);
        // The direct report came first, so path 1 is the one through the expander, and the
        // expander must answer with the handle of that path.
        const pal_handle handle = pal_device(drive).Path[1].Handle;
        EXPECT_EQ(PAL_API_GetAttachedDevHandle(expander, 1, 0), handle);

        // The move changes the index from 7 to 5, so the expander's own record of what is at phy 1
        // has to change with it, or the lookup would go to the index that was left.
        PAL_MGR_MoveDevice(drive, 5);
        EXPECT_EQ(PAL_API_GetAttachedDevHandle(expander, 1, 0), handle);
        EXPECT_EQ(pal_device(expander).PhytoIndex[1], 5);
    });
}

// A SATA disk has to be reset before it can be reached over another path, and the paths may change meanwhile.
TEST(DeviceTable, ASataDiskStaysOnAPathThatIsThere)
{
    in_own_process([] {
        static constexpr unsigned BAY = 1;
        static u32 disk;
        // Holds the number of a path that is to vanish in the middle of the next reset. It is
        // static because the lambda that uses it captures nothing.
        static std::optional<u8> leaves_during_reset;
        topology t;
        PALRoot[0].CallIn.ResetTarget = [](u8 root, pal_handle handle) {
            interrupts_off lock;
            u32 index;
            if (PAL_API_DevHandleToPath(handle, root, &index) == PAL_NO_PATH)
                return PAL_NO_SUCH_DEVICE;
            // The request is emptied before the removal, so that a further reset does not take
            // away a path again.
            if (const auto path = std::exchange(leaves_during_reset, std::nullopt))
                PAL_MGR_RemoveDevice(index, *path, false);
            PAL_API_SetDeviceState(root, handle, TM_RESET_DONE);
            return PAL_SUCCESS;
        };
        const auto add_path = [&](unsigned module) {
            const u32 expander = t.add_expander(BOX_A + module, module);
            return t.add_drive(BOX_A + 0x80 + module, BAY, expander, PAL_DEV_SATA);
        };
        const auto is_reachable = [] { return path_is_present(pal_device(disk), pal_device(disk).ActivePath); };

        disk = add_path(0);
        // The arriving second path gets number 1 and leaves during the reset that its own arrival
        // sets off.
        leaves_during_reset = 1;
        EXPECT_EQ(add_path(1), disk);
        EXPECT_FALSE(leaves_during_reset);
        EXPECT_EQ(pal_device(disk).PathsPresent, 1);
        EXPECT_TRUE(is_reachable());

        EXPECT_EQ(add_path(2), disk);
        EXPECT_EQ(add_path(3), disk);
        ASSERT_EQ(pal_device(disk).PathsPresent, 3);
        PAL_MGR_RemoveDevice(disk, pal_device(disk).ActivePath, false);
        EXPECT_TRUE(is_reachable());
        EXPECT_FALSE(pal_device(disk).DevState.has(DEV_RESETTING));
    });
}

TEST(DeviceTable, ADriveWhoseLinkDropsIsFrozenUntilTheLinkIsBackOrItsTimeIsUp)
{
    in_own_process([] {
        topology t;
        const u32 expander = t.add_expander(BOX_A, 0);
        const u32 drive = t.add_drive(DRIVE, 2, expander);
        const auto report = [&](u8 rate) {
            const pal_phy_status status = {.phy = 2, .link_rate = rate};
            PAL_API_UpdateExpanderPhyStatus(0, pal_device(expander).Path[0].Handle, &status);
        };

        report(LINK_RATE_UNKNOWN);
        EXPECT_TRUE(frozen(drive));
        report(LINK_RATE_6G);
        EXPECT_FALSE(frozen(drive));

        report(LINK_RATE_UNKNOWN);
        // Ten seconds are still within the time allowed, so the time-out must come only after
        // this.
        sleep_ns(10 * NS_PER_SECOND);
        EXPECT_TRUE(frozen(drive));
        EXPECT_TRUE(t.r.wait_for_log("IO_FREEZE timeout", 4));
        EXPECT_TRUE(eventually([&] { return !pal_device(drive).DevState.get(); }, 1));
    });
}

TEST(DeviceTable, AFunctionThatThePortDriverLacksOrRefusesDoesNotStopTheDrive)
{
    in_own_process([] {
        topology t;
        const u32 drive = t.add_drive(DRIVE, 0);
        u8 response;
        EXPECT_EQ(PAL_API_ClearTaskSet(drive, PAL_ACTIVE_PATH, 0), PAL_INVALID);
        EXPECT_EQ(PAL_API_QueryTaskSet(drive, PAL_ACTIVE_PATH, 0, &response), PAL_INVALID);
        EXPECT_EQ(PAL_API_DeviceITNexusReset(drive, PAL_ACTIVE_PATH), PAL_INVALID);
        EXPECT_EQ(PAL_API_ResetLU(drive, PAL_ACTIVE_PATH, 0), PAL_FAILURE);
        EXPECT_EQ(PAL_API_AbortTaskSet(drive, PAL_ACTIVE_PATH, 0), PAL_SUCCESS);
        // A call that fails must not leave a state behind that would hold up the drive's I/O.
        EXPECT_EQ(pal_device(drive).DevState.bits, 0);
        EXPECT_EQ(pal_device(drive).ExtdDevState.bits, 0u);
    });
}

TEST(DeviceTable, ExpandersWithAdjoiningAddressesShareABox)
{
    in_own_process([] {
        topology t;

        // For this the addresses are read backwards.
        const u32 first = t.add_expander(__builtin_bswap64(0x10F), 0);
        // The sum is 0x110 + 5 = 0x115, one phy count past the address that follows 0x10F. The
        // third expander is far off at 0x225.
        const u32 adjoining = t.add_expander(__builtin_bswap64(0x110 + 1 + topology::BAYS), 0, first);
        const u32 apart = t.add_expander(__builtin_bswap64(0x220 + 1 + topology::BAYS), 1, first);

        interrupts_off lock;
        for (const u32 expander : {first, adjoining, apart})
            PAL_API_AssignBoxIndex(expander, false);
        EXPECT_EQ(pal_expander(adjoining).BoxIndex, pal_expander(first).BoxIndex);
        EXPECT_NE(pal_expander(apart).BoxIndex, pal_expander(first).BoxIndex);
    });
}

TEST(DeviceTable, AScanStopsAtARefusedConfigurationAndWaitsOnlySoLongForMissedDevices)
{
    in_own_process([] {
        rig r({.disks = 0});
        pal_root &root = PALRoot[0];
        root.CallIn.PLConfig = [](PAL_CONFIG *) { return PAL_INVALID; };
        EXPECT_EQ(PAL_API_ScanDevices(), PAL_FAILURE);
        EXPECT_TRUE(r.logged("PL configuration for PAL_ROOT[0] invalid."));

        root.CallIn.PLConfig = nullptr;
        // Nothing here brings the missed devices in, so the scan waits its full time, then logs
        // the count of 2 and still succeeds.
        root.Flags |= ROOT_MISSED_DEVICES;
        root.DiscoveryMissedDevices = 2;
        const u64 start = clock_ns();
        EXPECT_EQ(PAL_API_ScanDevices(), PAL_SUCCESS);
        EXPECT_GE(clock_ns() - start, 14 * NS_PER_SECOND);
        EXPECT_TRUE(r.logged("Adapter 0 discovery missed 2 devices!"));
    });
}

}  // namespace
}  // namespace tarvo::test
