// Drives that are in other bays at the next start, or missing, or from another controller.
#include <algorithm>

#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/protocol/bmic/controller_parameters.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/cache.h"
#include "host/repair.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

constexpr unsigned EMPTY = ~0u;

// Restarts with these disks in the first bays, and no others.
void restart_with(rig &r, const drives &disks)
{
    r.unload();
    for (unsigned bay = 0; bay < r.server().bays(); bay++)
        if (r.server().device(bay))
            r.pull(bay);
    for (unsigned bay = 0; bay < disks.size(); bay++)
        if (disks[bay] != EMPTY)
            r.plug(bay, r.disk(disks[bay]));
    r.clear_log();
    r.load();
}

TEST(Roaming, VolumesFollowTheirDrivesAndSpares)
{
    rig r({.disks = 7, .data_blocks = 1024});
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = {5, 6}});
    const filled_volume striped({.drives = {3, 4}});
    host::fail_drive(1);
    ASSERT_TRUE(eventually(
        [] { return host::find_volume(0)->active_spares == drives{5} && host::find_volume(0)->state == VOL_OK; }));

    // The failed member stays out, and other drives take its bay.
    for (const drives &bays :
         {drives{5, 0, 4, 6, EMPTY, 3, EMPTY, EMPTY, EMPTY, 2}, drives{2, 3, 4, 5, 6, 0}, drives{0, 2, 3, 5, 4, 6}}) {
        restart_with(r, bays);
        const auto bay_of = [&](unsigned disk) {
            return static_cast<unsigned>(std::ranges::find(bays, disk) - bays.begin());
        };

        EXPECT_TRUE(host::identify_controller().import_errors & IMPORT_DRIVES_MOVED);
        EXPECT_TRUE(parity.is_whole());
        EXPECT_TRUE(striped.is_whole());
        EXPECT_EQ(host::find_volume(0)->active_spares, drives{bay_of(5)});
        EXPECT_EQ(host::find_volume(0)->spares,
                  (drives{std::min(bay_of(5), bay_of(6)), std::max(bay_of(5), bay_of(6))}));
        EXPECT_EQ(host::find_volume(1)->members, (drives{bay_of(3), bay_of(4)}));
    }
}

TEST(Roaming, ADriveThatMissedAStartIsRebuiltWhereverTheOthersAre)
{
    for (const drives &bays : {drives{0, 1}, drives{1, 0}, drives{0, EMPTY, 1}}) {
        rig r({.disks = 2, .data_blocks = 1024});
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        restart_with(r, {EMPTY, 1});
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
        mirror.refill(2);
        r.restart();

        restart_with(r, bays);
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), mirror.data));
    }
}

TEST(Roaming, WithoutAnNvramAFailedDriveDoesNotOutvoteTheOneThatWentOn)
{
    rig r({.disks = 2, .data_blocks = 1024, .server = {.kind = machine::board::lone_ahci6}});
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    host::fail_drive(0);
    const filled_volume newer({.drives = {1}});
    mirror.refill(2);

    r.reload();
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    for (unsigned disk : {0, 1})
        EXPECT_TRUE(same_blocks(r.disk(disk).peek(0, 384), mirror.data));
    EXPECT_TRUE(newer.is_whole());
}

TEST(Roaming, ADriveThatBringsAVolumeOfItsOwnIsNoGoodMemberOfTheOneWhoseBayItTakes)
{
    rig r({.disks = 3, .data_blocks = 1024});
    restart_with(r, {2});
    filled_volume visitor({.drives = {0}, .offset = 512}, 7);
    restart_with(r, {0, 1});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});

    restart_with(r, {0, 2});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(same_blocks(r.disk(2).peek(0, 384), mirror.data));
    visitor.unit = 1;
    EXPECT_TRUE(visitor.is_whole());
}

TEST(Roaming, ADiskWithAPlainCopyOfAnothersImageIsAStranger)
{
    rig r({.disks = 3, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    const stored_record copied(r.disk(0));
    copied.write_both_copies(r.disk(2));

    restart_with(r, {0, 1, 2});
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_TRUE(stored_record(r.disk(2)).data == copied.data);

    restart_with(r, {0, 2});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(same_blocks(r.disk(2).peek(0, 384), mirror.data));
}

// A backup has been restored onto the wrong disk, whose serial number the others still know.
TEST(Roaming, AMemberWithAnOlderImageOfAnotherIsRebuilt)
{
    for (const unsigned starts_without_the_other : {0, 1, 2}) {
        SCOPED_TRACE(starts_without_the_other);
        rig r({.disks = 4, .data_blocks = 1024});
        const filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .alter = never_scan});
        const filled_volume neighbour({.drives = {3}});
        const bytes backup = r.disk(0).peek(0, r.disk(0).blocks());
        r.reload();
        r.unload();
        if (starts_without_the_other > 0)
            r.pull(0);
        if (starts_without_the_other > 1) {
            r.load();
            r.unload();
        }
        r.disk(1).poke(0, backup);
        r.load();
        const bool can_be_rebuilt = starts_without_the_other == 0;
        ASSERT_TRUE(reaches_state(parity.unit, can_be_rebuilt ? VOL_OK : VOL_FAILED));
        EXPECT_EQ(bool(parity.is_whole()), can_be_rebuilt);
        EXPECT_TRUE(neighbour.is_whole());
    }
}

TEST(Roaming, AVolumeThatCannotRunWithoutADriveIsWholeWhenItReturns)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume striped({.drives = {0, 1}});
    restart_with(r, {0});
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);

    restart_with(r, {0, 1});
    EXPECT_TRUE(striped.is_whole());
}

TEST(Roaming, AnArrayThatWasAwayWhileTheConfigurationChangedIsMergedBack)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume traveller({.level = raid5, .drives = {0, 1, 2}});
    const filled_volume resident({.drives = {3}});
    restart_with(r, {EMPTY, EMPTY, EMPTY, 3});
    const filled_volume newer({.drives = {3}});
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);

    restart_with(r, {1, EMPTY, 0, 3, 2});
    EXPECT_TRUE(r.logged("Re-merging previously branched unit U00"));
    r.reload();
    EXPECT_EQ(host::list_volumes().size(), 3u);
    for (const filled_volume *volume : {&traveller, &resident, &newer})
        EXPECT_TRUE(volume->is_whole());
}

TEST(Roaming, ReplacingTheWrongDriveChangesNothingUntilItIsPutBack)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
    host::fail_drive(2);

    restart_with(r, {0, 3});
    EXPECT_EQ(host::find_volume(0)->state, VOL_WRONG_REPLACE);
    EXPECT_TRUE(stored_record(r.disk(3)).is_blank());
    EXPECT_THROW(host::set_spares(0, {}), host::configuration_refused);

    // What can't be saved now is not taken.
    EXPECT_FALSE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "label"}))));
    EXPECT_FALSE(ok(host::bmic_write(BMIC_SET_SURFACE_DELAY, bytes_of(surface_delay_request{}))));
    controller_parameter_buffer parameters = host::sense_parameters();
    EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_CTLR_PARAMS, bytes_of(parameters))));
    parameters.rebuild_priority++;
    EXPECT_FALSE(ok(host::bmic_write(BMIC_SET_CTLR_PARAMS, bytes_of(parameters))));

    restart_with(r, {0, 1, 3});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    restart_with(r, {EMPTY, 1, 3});
    EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
}

TEST(Roaming, OnceAWronglyReplacedVolumeIsDeletedTheOthersTellWhatTheyLack)
{
    rig r({.disks = 9, .data_blocks = 1024});
    const filled_volume lost({.level = raid1, .drives = {0, 1}});
    const filled_volume parity({.level = raid5, .drives = {2, 3, 4}});
    const filled_volume mirror({.level = raid1, .drives = {5, 6}});
    host::fail_drive(1);

    restart_with(r, {7, EMPTY, 2, 3, EMPTY, 5, 8});
    ASSERT_EQ(host::find_volume(lost.unit)->state, VOL_WRONG_REPLACE);
    host::delete_volume(lost.unit);
    EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    restart_with(r, {EMPTY, EMPTY, 2, 3, EMPTY, EMPTY, 8});
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

TEST(Roaming, AnotherControllersArrayIsTakenInOnceAllOfItIsThere)
{
    rig r({.disks = 6, .data_blocks = 1024});
    restart_with(r, {2, 3, 4, 5});
    filled_volume visitor({.level = raid5, .drives = {0, 1, 2}, .spares = {3}}, 7);
    restart_with(r, {0, 1});
    const filled_volume resident({.drives = {0, 1}});

    // Part of it is no volume, and no save may erase that part.
    restart_with(r, {0, 1, 4, 2});
    EXPECT_EQ(host::list_volumes().size(), 1u);
    const filled_volume second({.drives = {0, 1}});

    for (int start = 0; start < 2; start++) {
        restart_with(r, {4, 5, 1, 2, 0, 3});
        visitor.unit = 2;
        EXPECT_EQ((host::identify_controller().import_errors & IMPORT_VOLUME_ADDED) != 0, start == 0);
        EXPECT_TRUE(resident.is_whole());
        EXPECT_TRUE(second.is_whole());
        ASSERT_TRUE(visitor.is_whole());
        EXPECT_EQ(host::find_volume(2)->members, (drives{3, 5, 0}));
        EXPECT_EQ(host::find_volume(2)->spares, drives{1});
    }
}

TEST(Roaming, AStrangerIsNotMistakenForAMemberThatMissedOneSave)
{
    rig r({.disks = 4, .data_blocks = 1024});
    restart_with(r, {2, 3});
    const filled_volume other({.drives = {0, 1}}, 7);
    restart_with(r, {0, 1});
    const filled_volume striped({.drives = {0, 1}});
    r.unload();

    stored_record stranger(r.disk(3));
    stranger.set_save_count(stored_record(r.disk(0)).get(stored_record::SAVE_COUNT, 4) - 1);
    stranger.seal();
    stranger.write_both_copies(r.disk(3));
    r.pull(1);
    r.plug(1, r.disk(3));
    r.load();
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
}

TEST(Roaming, AVisitorThatWouldOverlapIsLeftOutAndUntouched)
{
    rig r({.disks = 3, .data_blocks = 1024});
    restart_with(r, {2});
    const filled_volume visitor({.drives = {0}}, 7);
    restart_with(r, {0, 1});
    const filled_volume resident({.level = raid1, .drives = {0, 1}});

    restart_with(r, {0, 2});
    EXPECT_TRUE(resident.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(host::identify_controller().import_errors & IMPORT_CONFIG_REJECTED);

    restart_with(r, {0, 1});
    EXPECT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(resident.is_whole());
    restart_with(r, {2});
    EXPECT_TRUE(visitor.is_whole());
}

TEST(Roaming, MissingSparesAreReplacedByTheSmallestDrivesThatWillDo)
{
    rig r({.disks = 6, .data_blocks = 4096});
    host::create_volume({.level = raid1, .drives = {0, 1}, .blocks = 1024, .spares = {4}});
    host::create_volume({.level = raid1, .drives = {2, 3}, .blocks = 2048, .spares = {5}});
    for (u64 blocks : {2560, 4096, 1536, 512})
        r.new_disk(blocks);

    restart_with(r, {0, 1, 2, 3, EMPTY, EMPTY, 6, 7, 8, 9});
    EXPECT_EQ(host::find_volume(0)->spares, drives{8});
    EXPECT_EQ(host::find_volume(1)->spares, drives{6});

    // The only drive that is large enough for the second volume is the first one's spare, so they exchange.
    restart_with(r, {0, 1, 2, 3, EMPTY, EMPTY, EMPTY, 7, 8});
    r.new_disk(1024);
    restart_with(r, {0, 1, 2, 3, 10, EMPTY, EMPTY, EMPTY, 4});
    EXPECT_TRUE(r.logged("Spare Exchange Attempt"));
    EXPECT_EQ(host::find_volume(0)->spares, drives{4});
    EXPECT_EQ(host::find_volume(1)->spares, drives{8});
}

}  // namespace
}  // namespace tarvo::test
