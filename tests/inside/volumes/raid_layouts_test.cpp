// What the levels conclude from a volume's record.
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/common/drive_order.h"
#include "firmware/volumes/raid/common/nwy_zones.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/common/reverse_lookup.h"
#include "firmware/volumes/raid/mirror/read_balance.h"
#include "firmware/volumes/raid/parity/parity_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/moving_volume.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

// One letter a member: o good, f failed, n new. With a spare: F failed and the spare being rebuilt, S failed and the
// spare complete, B being copied back from the spare, P working and being copied onto the spare.
logical_data volume_of(fault_tolerance_code level, std::string_view members, u8 groups = 1)
{
    logical_data ld{};
    ld.fault_tolerance_mode = level;
    ld.physical_drive_count = u8(members.size());
    ld.num_parity_groups = groups;
    ld.drives_per_parity_group = u8(members.size() / groups);
    ld.parity_drive_count = level == FT_RAID5;
    ld.primary_drive_count = ld.drives_per_parity_group - ld.parity_drive_count;

    for (u8 member = 0; member < members.size(); member++) {
        const auto is = [&](std::string_view letters) { return letters.find(members[member]) != letters.npos; };
        const u8 spare = is("FSBP") ? member + 16 : member;
        ld.drive_map[member] = member;
        ld.spare_map[member] = spare;
        ld.set_member_state(spare, is("FP") ? MEMBER_REBUILD : MEMBER_OK);
        ld.set_member_state(member, is("fFS") ? MEMBER_FAILED : is("nB") ? MEMBER_REBUILD : MEMBER_OK);
    }
    return ld;
}

TEST(VolumeState, FollowsFromTheMembersOfEachGroup)
{
    const struct {
        fault_tolerance_code level;
        const char *members;
        u8 groups;
        volume_state_code state;
        bool accepted = false;
    } cases[] = {
        {FT_RAID5, "oSoo", 1, VOL_OK},
        {FT_RAID5, "ofSo", 1, VOL_DEGRADED},
        {FT_RAID5, "ofof", 1, VOL_FAILED},
        {FT_RAID5, "oFoo", 1, VOL_NEEDS_REBUILD},
        {FT_RAID5, "oBfo", 1, VOL_NEEDS_REBUILD},
        {FT_RAID5, "oBfn", 1, VOL_FAILED},
        {FT_RAID5, "oPfo", 1, VOL_NEEDS_PS_REBUILD},
        {FT_RAID5, "oPno", 1, VOL_NEEDS_REBUILD},
        {FT_RAID5, "oFno", 1, VOL_FAILED},
        {FT_RAID5, "onno", 1, VOL_OK, true},
        {FT_RAID5, "ofoofo", 2, VOL_DEGRADED},
        {FT_RAID5, "onoofo", 2, VOL_NEEDS_REBUILD},
        {FT_RAID5, "ffoono", 2, VOL_FAILED},
        {FT_RAID0, "ofo", 1, VOL_FAILED},
        {FT_RAID0, "oFo", 1, VOL_FAILED},
        {FT_RAID0, "oSo", 1, VOL_OK},
        {FT_RAID0, "oBo", 1, VOL_NEEDS_PS_REBUILD},
        {FT_RAID0, "ono", 1, VOL_OK, true},
    };

    in_own_process([&] {
        init_raid();
        for (const auto &it : cases) {
            logical_data ld = volume_of(it.level, it.members, it.groups);
            bool accepted = false;
            EXPECT_STREQ(volume_state_ascii(raid_api[it.level].unit_state(&ld, &accepted)),
                         volume_state_ascii(it.state))
                << it.members;
            EXPECT_EQ(accepted, it.accepted) << it.members;
            EXPECT_EQ(ld.replaced_marked_ok_map.has(1), it.accepted) << it.members;
        }
    });
}

// Small writes build on parity that is trusted, and would carry its errors on to the data that they protect.
TEST(VolumeState, TrustsUnbuiltParityOnlyOnceItStandsForAMember)
{
    const std::pair<const char *, bool> cases[] = {{"ofoo", true},  {"oFoo", true},  {"onoo", true}, {"oBfo", true},
                                                   {"oSoo", false}, {"oPoo", false}, {"oBoo", false}};
    for (const auto &[members, trusted] : cases) {
        logical_data ld = volume_of(FT_RAID5, members);
        bool accepted;
        unit_state_parity(&ld, &accepted);
        EXPECT_EQ(bool(ld.surface.flags & SURFACE_INIT_COMPLETE), trusted) << members;
    }
}

TEST(BackgroundLocks, CoverEveryRowThatARangeOfADriveTouches)
{
    logical_data ld = volume_of(FT_RAID5, "oooooooo", 2);
    ld.distribution_factor = 16;
    ld.blocks_per_row = 48;
    EXPECT_EQ(rows_spanned_blocks(&ld, 0, 16), 48u);
    EXPECT_EQ(rows_spanned_blocks(&ld, 12, 8), 3 * 48u);
    EXPECT_EQ(rows_spanned_blocks(&ld, 0, 64), 7 * 48u);

    // The second group's row of the second stripe row.
    u32 count = 8;
    EXPECT_EQ(lock_range_of_drive_blocks(&ld, 5, 20, &count), 3 * 48u);
    EXPECT_EQ(count, 48u);
}

TEST(Zones, CoverVolumesOfEverySize)
{
    const struct {
        u64 blocks;
        u16 all;
        u32 of_last_blocks;
    } cases[] = {
        {3, 0x7, 0x6}, {1000, 0xFFFF, 0x8000}, {1024, 0xFF, 0x80}, {1025, 0x1FF, 0x180}, {3ul << 40, 0xFFF, 0x800}};

    for (const auto &it : cases) {
        logical_data ld{};
        ld.blocks_on_volume = it.blocks;
        EXPECT_EQ(init_nwy_zone(&ld), it.all) << it.blocks;
        EXPECT_EQ(map_lba_range_to_nwy_zones(&ld, it.blocks - 2, 2), it.of_last_blocks) << it.blocks;
    }
}

TEST(MirrorReads, GoToTheDiskThatIsNearestAlsoBeyond2TiB)
{
    in_own_process([] {
        const rig r({.disks = 0});
        logical_data ld = volume_of(FT_RAID1, "oo");
        ld.primary_drive_count = 1;
        const u64 places[] = {5ull << 31, 6ull << 31};
        for (const unsigned drive : {0, 1}) {
            pdd[1 - drive].pdd_queued = 2;
            for (unsigned i = 0; i < 32; i++)
                EXPECT_EQ(hdd_load_balance(0, places[drive], 8, &ld), drive);
            pdd[1 - drive].pdd_queued = 0;
        }
        for (const unsigned drive : {0, 1})
            EXPECT_EQ(hdd_load_balance(0, places[drive] + 64, 8, &ld), drive);
    });
}

TEST(DriveOrder, PutsSmallBoxesFirstAndDealsParityGroupsOverThem)
{
    in_own_process([] {
        std::vector<drive_parms> drives(MAX_DRIVES);
        drive_params = drives.data();
        for (unsigned drive = 0; const u8 box : {3, 3, 1, 0, 0, 0})
            drives[drive++].box_index = box;

        const auto order_with = [](u8 groups) {
            logical_data ld = volume_of(FT_RAID5, "oooooo", groups);
            ld.data_distribution_mode = groups == 1 ? DISTRIBUTION_STRIPED : DISTRIBUTION_PARITY_GROUPS;
            reorder_drive_map(&ld);
            return std::vector<int>(ld.drive_map, ld.drive_map + 6);
        };
        EXPECT_EQ(order_with(1), (std::vector{2, 0, 1, 3, 4, 5}));
        EXPECT_EQ(order_with(2), (std::vector{2, 1, 4, 0, 3, 5}));
    });
}

// No command makes two parity groups, so the record is changed by hand.
TEST(BlockLookup, FindsABlockOnTheDisksAndFromThereAgain)
{
    in_own_process([] {
        rig machine({.disks = 6, .traits = {}});
        for (const auto level : {host::raid_level::raid0, host::raid_level::raid1, host::raid_level::raid5}) {
            volume_model volume(
                machine,
                {.level = level, .drives = first_drives(6), .strip_blocks = 16, .blocks = 960, .alter = never_scan});
            logical_data *ld = unit_cfg(volume.unit());
            const raid_operations &operations = raid_api[ld->fault_tolerance_mode];
            if (level == host::raid_level::raid5) {
                ld->data_distribution_mode = DISTRIBUTION_PARITY_GROUPS;
                ld->num_parity_groups = 2;
                ld->drives_per_parity_group = 3;
                ld->primary_drive_count = 2;
                ld->blocks_per_row = 32;
                ld->blocks_per_drive = 240;
            }

            // Alone in its row, a block equals its parity as it does its mirror.
            for (const u64 block : {5, 117, 250, 959}) {
                const bytes data = random_blocks(1, block);
                ASSERT_TRUE(ok(host::write_blocks(volume.unit(), block, data)));
                const drive_extent_map extents = operations.no_req_mapper(ld, block, 1);
                unsigned holders = 0;
                for (unsigned drive = 0; drive < 6; drive++) {
                    if (extents.block_count[drive] == 0)
                        continue;
                    const u64 at = extents.start_block[drive];
                    u8 unit = MAX_UNITS;
                    u64 found = block;
                    holders++;
                    EXPECT_TRUE(same_blocks(machine.disk(drive).peek(at), data));
                    EXPECT_EQ(map_physical_block_to_logical_unit(drive, at, &unit), ld);
                    EXPECT_EQ(unit, volume.unit());
                    if (operations.pba_to_lba)
                        operations.pba_to_lba(ld, drive, at, &found);
                    EXPECT_EQ(found, block);
                }
                EXPECT_EQ(holders, level == host::raid_level::raid0 ? 1u : 2u);
            }
        }
    });
}

// The drives' blocks change hands as the move passes them, in both directions.
TEST(BlockLookup, FollowsAVolumeThroughItsMove)
{
    constexpr u64 BLOCKS = 16384, STRIP = 16;
    for (const unsigned drives_before : {2, 4}) {
        in_own_process([=] {
            moving_rig r(drives_before, 4);
            r.add_volume({.drives = first_drives(drives_before), .strip_blocks = STRIP, .blocks = BLOCKS});
            r.slow_disks_down(20 * NS_PER_MS);
            const unsigned drives_after = 6 - drives_before;
            host::change_volume(0, {.drives = first_drives(drives_after), .blocks = BLOCKS});

            for (const u64 moved : {BLOCKS / 4, BLOCKS / 2}) {
                ASSERT_TRUE(eventually([=] {
                    interrupts_off lock;
                    return IoPathVars.expand_running && xp.total_blocks - xp.blocks_left_to_expand >= moved;
                }));
                interrupts_off lock;
                ASSERT_TRUE(IoPathVars.expand_running);
                for (u64 block = 0; block < BLOCKS; block += 37) {
                    const bool in_chunk = block >= xp.current && block <= xp.end;
                    const bool has_moved = !in_chunk && (block < xp.current) == (xp.upward != 0);
                    const u64 strip = block / STRIP, drives = has_moved ? drives_after : drives_before;
                    const logical_data *layout = in_chunk    ? layout_being_moved()
                                                 : has_moved ? unit_cfg(0)
                                                             : unit_old_cfg(0);
                    u8 unit = MAX_UNITS;
                    EXPECT_EQ(map_physical_block_to_logical_unit(u32(strip % drives),
                                                                 strip / drives * STRIP + block % STRIP, &unit),
                              layout)
                        << block << " of " << xp.current << " to " << xp.end;
                }
            }
            r.slow_disks_down(0);
            r.finish_moves();
        });
    }
}

}  // namespace
}  // namespace tarvo::test
