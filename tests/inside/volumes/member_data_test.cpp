// Which drives a volume believes when others leave and come back, in states that only last for a moment.
#include "firmware/volumes/raid/state/member_data.h"

#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/raid/state/spares.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

// Member 0 leaves a parity volume that needs three of its four. Of the others, 'o' is good, 'f' failed and 'n' new; 'b'
// is only behind, because it has failed a flush. 'F' was behind when it failed, and 'N' was accepted in between.
TEST(MemberData, OfADriveThatIsBehindIsOfferedOnlyIfThatIsEnough)
{
    for (const auto &[others, offered] :
         {std::pair{"boo", true}, {"bfo", false}, {"Foo", false}, {"noo", false}, {"Noo", false}})
        in_own_process([&] {
            const rig r({.disks = 4, .data_blocks = 1024});
            host::create_volume({.level = host::raid_level::raid5, .drives = {0, 1, 2, 3}});
            interrupts_off lock;
            logical_data *volume = unit_cfg(0);
            volume->surface.flags |= SURFACE_INIT_COMPLETE;
            for (unsigned drive = 1; drive < 4; drive++) {
                const char is = others[drive - 1];
                if (is == 'b' || is == 'F' || is == 'N')
                    sldd[0].catching_up |= drive_bit(drive);
                if (is == 'N')
                    forget_returned_drives(0);
                if (is != 'o')
                    volume->set_member_state(drive, is == 'f' || is == 'F' ? MEMBER_FAILED : MEMBER_REBUILD);
            }
            note_departure(0, 0);
            EXPECT_EQ(volume->drive_state[1] == MEMBER_OK, offered) << others;
            EXPECT_EQ(volume->replaced_marked_ok_map.has(1), offered) << others;
            EXPECT_EQ(volume->surface.flags.has(SURFACE_INIT_COMPLETE), !offered) << others;
        });
}

// The host may have taken the volume back while the drive's record was read.
TEST(MemberData, OfADriveThatReturnsIsOnlyBelievedByAFailedVolume)
{
    in_own_process([] {
        const rig r({.disks = 2, .data_blocks = 1024});
        host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        interrupts_off lock;
        for (const auto &[volume, member] : {std::pair{VOL_DEGRADED, MEMBER_REBUILD}, {VOL_FAILED, MEMBER_OK}}) {
            unit_cfg(0)->set_volume_state(volume);
            EXPECT_EQ(state_on_return(0, 1, AGE_LATEST), member);
        }
    });
}

// The record would tell other firmware to rebuild a good drive that was marked as taken for one.
TEST(MemberData, OfAGoodDriveNeedsNoWordOfTheHost)
{
    in_own_process([] {
        const rig r({.disks = 2, .data_blocks = 1024});
        host::create_volume({.drives = {0, 1}});
        {
            interrupts_off lock;
            unit_cfg(0)->set_volume_state(VOL_FAILED);
            unit_cfg(0)->set_member_state(1, MEMBER_FAILED);
            sldd[0].held[0] = sldd[0].held[1] = AGE_LATEST;
        }
        offer_drives_with_latest_data(0);
        EXPECT_EQ(unit_cfg(0)->replaced_marked_ok_map.mask(), drive_bit(1));
    });
}

// The record keeps the layout from before the volume's last move, and the drives that it names may be gone.
TEST(MemberData, OfALayoutThatIsHistoryIsNotMissed)
{
    in_own_process([] {
        const rig r({.disks = 2, .data_blocks = 1024});
        host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        interrupts_off lock;
        copy_shared(unit_old_cfg(0), unit_cfg(0));
        for (const unsigned drive : {0, 1})
            unit_old_cfg(0)->set_member_state(drive, MEMBER_FAILED);
        EXPECT_TRUE(drives_are_known_to_suffice(0));
    });
}

}  // namespace
}  // namespace tarvo::test
