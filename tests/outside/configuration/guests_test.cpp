// Another machine's disks arrive.
#include "firmware/records/volumes/load_state.h"
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

TEST(RefusedDisks, AGuestThatDoesNotFitCostsNobodyElseAndIsLeftAsItCame)
{
    for (const std::vector<unsigned> &spares : {std::vector<unsigned>{}, {4}}) {
        travelling_disks disks;
        disks.start("de", OTHER_NVRAM);
        const filled_volume fits({.drives = {0, 1}, .offset = 512}, 7);
        const filled_volume overlaps({.drives = {0}, .offset = 0}, 7);
        disks.start("abc.f");
        filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = spares});
        if (!spares.empty())
            pull_and_wait(disks, 4);
        pull_and_wait(disks, 2);

        const auto before = disks.contents("de");
        disks.start("abd.e");
        EXPECT_TRUE(host::identify_controller().import_errors & IMPORT_CONFIG_REJECTED);
        EXPECT_EQ(host::list_volumes().size(), 1u);
        parity.refill(2);
        msleep(20'000);
        EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
        host::delete_volume(0);
        disks.stop();
        EXPECT_TRUE(disks.contents("de") == before);
    }
}

TEST(RefusedDisks, WithTwoPlainCopiesOfAnAbsentMemberNotEvenANewVolumeErasesThem)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume striped({.drives = {0, 1}});
    disks.stop();
    for (const char copy : {'c', 'd'})
        stored_record(disks['a']).write_both_copies(disks[copy]);
    const auto before = disks.contents("bcd");

    disks.start("cbde");
    EXPECT_TRUE(host::list_volumes().empty());
    host::create_volume({.drives = {3}});
    disks.stop();
    EXPECT_TRUE(disks.contents("bcd") == before);

    disks.start("ab");
    EXPECT_TRUE(striped.is_whole());
}

TEST(Guests, AVolumeIsNotLostBecauseAnotherOnItsDrivesIsTakenInFirst)
{
    travelling_disks disks;
    disks.start("bc", OTHER_NVRAM);
    filled_volume single({.drives = {0}}, 7), striped({.drives = {0, 1}}, 7);
    disks.start("a");
    const filled_volume resident({.drives = {0}});

    disks.start("ab");
    disks.start("cab");
    single.unit = 1, striped.unit = 2;
    for (const filled_volume *volume : {&std::as_const(single), &std::as_const(striped), &resident})
        EXPECT_TRUE(volume->is_whole());
}

TEST(Guests, ADiskThatHasJoinedAVolumeElsewhereTakesNoAbsentDisksPlace)
{
    travelling_disks disks;
    disks.start("abcz");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const filled_volume absent({.drives = {2}}), bystander({.drives = {3}});

    disks.start("ab", OTHER_NVRAM);
    disks->pull(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
    disks->plug(1, disks['x']);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    mirror.refill(2);

    // The record that is believed has the absent disk in the bay where the new one is now.
    disks.start("...z");
    for (unsigned save = 0; save < 20; save++)
        save_the_record(2);
    disks.start("a.xz");
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_TRUE(bystander.is_whole());
    mirror.refill(3);

    disks.start("axcz");
    for (const filled_volume *volume : {static_cast<const filled_volume *>(&mirror), &absent, &bystander})
        EXPECT_TRUE(volume->is_whole());
}

TEST(Guests, AnAbsentSparesPlaceDoesNotGiveThemAnotherArraysSpare)
{
    const struct {
        const char *bays;
        std::vector<unsigned> members, spares;
    } cases[] = {{"absef", {3, 4}, {}}, {"absxyef", {5, 6}, {4}}};
    for (const auto &arrival : cases) {
        SCOPED_TRACE(arrival.bays);
        travelling_disks disks;
        disks.start("..gef", OTHER_NVRAM);
        const filled_volume guest({.level = raid1, .drives = {3, 4}, .spares = {2}}, 7);
        disks.start("abs");
        const filled_volume resident({.level = raid1, .drives = {0, 1}, .spares = {2}});

        disks.start(arrival.bays);
        EXPECT_TRUE(resident.is_whole());
        EXPECT_EQ(host::find_volume(0)->spares, std::vector<unsigned>{2});
        EXPECT_TRUE(volume_holds(1, 0, guest.data));
        EXPECT_EQ(host::find_volume(1)->members, arrival.members);
        EXPECT_EQ(host::find_volume(1)->spares, arrival.spares);
    }
}

TEST(Guests, TheLastHalfOfAMirrorIsNotTakenForAMissingSpare)
{
    travelling_disks disks;
    disks.start("de", OTHER_NVRAM);
    const filled_volume guest({.level = raid1, .drives = {0, 1}}, 7);
    disks.start("abc");
    const filled_volume resident({.level = raid1, .drives = {0, 1}, .spares = {2}});

    disks.start("a..d");
    EXPECT_TRUE(resident.is_whole(VOL_DEGRADED));
    msleep(5000);
    disks.start("d", OTHER_NVRAM);
    EXPECT_TRUE(guest.is_whole(VOL_DEGRADED));
}

// As one that was kept in a safe, and is only to be looked at.
TEST(Guests, AnOldHalfOfTheirMirrorIsNotTakenForAMissingSpare)
{
    travelling_disks disks;
    disks.start("abs");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .spares = {2}});
    disks.start("acs");
    ASSERT_TRUE(reaches_state(0, VOL_OK));

    disks.start("ac.b");
    EXPECT_TRUE(mirror.is_whole());
    disks.start("b", OTHER_NVRAM);
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

// It has stood in for 'a', and has missed that the volumes went on without it. A blank disk is there, too.
TEST(Guests, TheMissingSpareItselfIsTakenWithItsOldData)
{
    travelling_disks disks;
    disks.start("abcs");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .spares = {3}});
    filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = {3}});
    disks.start(".bcs");
    for (const filled_volume *volume : {&mirror, &parity})
        ASSERT_TRUE(reaches_state(volume->unit, VOL_OK));
    disks.start(".bc");
    for (filled_volume *volume : {&mirror, &parity})
        volume->refill(2);

    disks.start(".bc.es");
    for (const filled_volume *volume : {&mirror, &parity}) {
        EXPECT_TRUE(reaches_state(volume->unit, VOL_OK));
        EXPECT_TRUE(volume->is_whole());
        EXPECT_EQ(host::find_volume(volume->unit)->active_spares, std::vector<unsigned>{5});
    }
}

}  // namespace
}  // namespace tarvo::test
