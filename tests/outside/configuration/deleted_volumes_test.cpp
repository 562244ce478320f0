// A deleted volume's disks come back.
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

// A failed disk is tried again at the next start, and its record is older than the deletion.
TEST(DeletedVolume, DoesNotComeBackWithAMemberThatHadFailed)
{
    const std::vector<std::vector<host::volume_request>> cases = {
        {{.level = raid1, .drives = {0, 1}}},
        {{.drives = {1}}},
        {{.level = raid5, .drives = {0, 1, 2}, .spares = {3}}},
        {{.drives = {1}}, {.drives = {2}}},
        {{.drives = {1}}, {.level = raid1, .drives = {0, 1}}},
        {{.drives = {1}}, {.drives = {0, 1}}},
        {{.level = raid1, .drives = {1, 2}}, {.drives = {0, 1}}},
    };
    for (const auto &volumes : cases) {
        for (const bool replaced : {false, true}) {
            SCOPED_TRACE(testing::Message() << &volumes - cases.data() << " " << replaced);
            rig r({.disks = 5, .data_blocks = 1024});
            std::deque<filled_volume> kept;
            for (const host::volume_request &request : volumes)
                kept.emplace_back(request);
            host::fail_drive(1);
            if (replaced)
                kept[0] = filled_volume({.drives = {4}, .unit = 0}, 2);
            else
                host::delete_volume(0), kept.pop_front();

            r.restart();
            EXPECT_EQ(host::list_volumes().size(), kept.size());
            for (const filled_volume &volume : kept) {
                if (state_of(volume.unit) == VOL_FAILED)
                    accept_media(volume.unit);
                EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
                EXPECT_TRUE(volume.is_whole());
            }
        }
    }
}

TEST(DeletedVolume, DoesNotComeBackWithAMemberInAnotherBay)
{
    const struct {
        std::vector<host::volume_request> volumes;
        std::vector<unsigned> pulled;
        unsigned new_bay;
    } cases[] = {
        {{{.level = raid1, .drives = {0, 1}}}, {0}, 4},
        {{{.drives = {0}}, {.drives = {3}}}, {0}, 4},
        {{{.drives = {0}}, {.drives = {1}}, {.drives = {3}}}, {0, 1}, 1},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(&it - cases);
        travelling_disks disks;
        disks.start("abcd");
        for (const host::volume_request &request : it.volumes)
            host::create_volume(request);
        for (const unsigned bay : it.pulled)
            pull_and_wait(disks, bay);
        disks->plug(it.new_bay, disks['a']);
        ASSERT_TRUE(eventually([&] { return host::identify_drive(it.new_bay).has_value(); }));
        msleep(5000);
        host::delete_volume(0);

        disks.start("abcd");
        EXPECT_EQ(host::list_volumes().size(), it.volumes.size() - 1);
    }
}

// The record has known nothing of 'a' since another disk took its place.
TEST(DeletedVolume, DoesNotComeBackWithAMemberThatWasReplacedForGood)
{
    for (const bool replaced_by_a_new_volume : {false, true}) {
        for (const auto &[bays, machine] : {std::pair{"cba", machine_choice{}}, {"ab", OTHER_NVRAM}}) {
            SCOPED_TRACE(bays);
            travelling_disks disks;
            disks.start("ab");
            host::create_volume({.drives = {0}});
            const filled_volume other({.drives = {1}});
            pull_and_wait(disks, 0);
            disks->plug(0, disks['c']);
            accept_media(0);
            if (replaced_by_a_new_volume)
                host::create_volume({.drives = {0}, .strip_blocks = 32, .unit = 0});
            host::delete_volume(0);

            disks.start(bays, machine);
            EXPECT_EQ(host::list_volumes().size(), 1u);
            EXPECT_TRUE(other.is_whole());
        }
    }
}

// 'c' has taken the place of 'a', and is absent when another server sees 'a' beside half of a later volume.
TEST(DeletedVolume, IsNotRebuiltOverALaterOneWhenAFormerMemberComesBack)
{
    travelling_disks disks;
    disks.start("ab");
    host::create_volume({.level = raid1, .drives = {0, 1}});
    pull_and_wait(disks, 0);
    disks->plug(0, disks['c']);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    host::delete_volume(0);
    const filled_volume later({.drives = {0, 1}});

    disks.start("ab", OTHER_NVRAM);
    msleep(20'000);
    disks.start("cb");
    EXPECT_TRUE(later.is_whole());
}

// The other server knows 'd', and nothing of the mirror. The mirror's second disk has died on the way.
TEST(DeletedVolume, IsNotOneThatTheServerHasNeverKnown)
{
    travelling_disks disks;
    disks.start("abcd");
    filled_volume mirror({.level = raid1, .drives = {1, 2}});
    host::create_volume({.drives = {0, 1}});
    host::create_volume({.drives = {3}});

    disks.start("e", OTHER_NVRAM);
    host::create_volume({.drives = {0}});
    disks.start("ed", OTHER_NVRAM);
    disks.start("edab", OTHER_NVRAM);
    ASSERT_EQ(host::list_volumes().size(), 4u);
    mirror.unit = 3;
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

// The mirror's disks are in use on another server, and new ones stand in their bays.
TEST(DeletedVolume, ComesBackWithDisksThatHaveGoneOnWithItElsewhere)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const filled_volume resident({.drives = {2}});
    disks.start("ab", OTHER_NVRAM);
    mirror.refill(2);

    disks.start("dec");
    ASSERT_EQ(state_of(mirror.unit), VOL_FAILED);
    host::delete_volume(mirror.unit);
    disks.start("abc");
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_TRUE(resident.is_whole());
}

}  // namespace
}  // namespace tarvo::test
