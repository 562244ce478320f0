// A start serves the newest data or none.
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

TEST(NoOldData, TheNvramDoesNotOutvoteANewerRecord)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    disks.start("abc", OTHER_NVRAM);
    pull_and_wait(disks, 1);
    mirror.refill(2);
    const filled_volume newer({.drives = {2}});

    disks.start("abc");
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(newer.is_whole());
    for (char half : {'a', 'b'})
        EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data));
}

TEST(NoOldData, AReplacedDriveIsNotMergedBackOverItsReplacement)
{
    for (const auto &[bays, machine] : {std::pair{"cba", machine_choice{}}, {"abc", NO_NVRAM}, {"ac", OTHER_NVRAM}}) {
        travelling_disks disks;
        disks.start("ab");
        filled_volume single({.drives = {0}});
        host::create_volume({.drives = {1}});
        disks.start("ab", OTHER_NVRAM);
        save_the_record(0);

        disks.start("ab");
        pull_and_wait(disks, 0);
        disks->plug(0, disks['c']);
        accept_media(0);
        single.refill(2);
        host::delete_volume(1);

        disks.start(bays, machine);
        EXPECT_TRUE(single.is_whole()) << bays;
        disks.start("c");
        EXPECT_TRUE(single.is_whole()) << bays;
    }
}

// Somebody has put an image of 'b' back that is older than its last absence, or only than the last writes.
TEST(NoOldData, AnOldImageOfAMirrorsHalfIsBuiltAgain)
{
    for (const bool was_absent : {true, false}) {
        SCOPED_TRACE(was_absent);
        travelling_disks disks;
        disks.start("ab");
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        disks.start("ab");  // the first start with a volume saves the cache's sizes
        disks.stop();
        const stored_record record(disks['b']);
        const bytes data = disks['b'].peek(0, 384);
        disks.start(was_absent ? "a" : "ab");
        mirror.refill(2);
        if (was_absent)
            disks.start("ab");
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
        disks.stop();
        record.write_both_copies(disks['b']);
        disks['b'].poke(0, data);

        disks.start("ab");
        EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
        for (char half : {'a', 'b'})
            EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
    }
}

// The count of the starts after which the mirror was written begins anew while 'b' is absent.
TEST(NoOldData, AMirrorsHalfThatWasAbsentIsBuiltAgainAfterAnyNumberOfStarts)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    disks.stop();
    for (char half : {'a', 'b'}) {
        stored_record record(disks[half]);
        record.set(stored_record::cfg(mirror.unit) + stored_record::WRITING, 0xFFFE, 2);
        record.seal();
        record.write_both_copies(disks[half]);
    }
    disks.start("ab");
    mirror.refill(2);
    disks.start("a");
    mirror.refill(3);

    disks.start("ab");
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    for (char half : {'a', 'b'})
        EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
}

// Images from different days have been put back: that of 'a' is from before the last writes, and that of 'c' only from
// before the last save, by which 'd' has joined.
TEST(NoOldData, AnOldImageIsNotTakenForANewcomerWhenAnotherDiskHasMissedASave)
{
    travelling_disks disks;
    const auto image_of = [&](char name) { return disks[name].peek(0, disks[name].blocks()); };
    disks.start("abcd");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    const filled_volume other({.drives = {2}});
    disks.stop();
    const bytes old = image_of('a');
    disks.start("abcd");
    mirror.refill(2);
    disks.stop();
    const bytes later = image_of('c');
    disks.start("abcd");
    host::create_volume({.drives = {3}});
    disks.stop();
    disks['a'].poke(0, old);
    disks['c'].poke(0, later);

    disks.start("abcd");
    EXPECT_TRUE(other.is_whole());
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    for (char half : {'a', 'b'})
        EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
}

// Plain copies have other serial numbers. Either the power fails in the save by which they learn those of each other,
// or one of them is written over once more, with the same image or with one from before the last writes.
TEST(NoOldData, ACopiedMachineServesAnImageThatLacksNoWrite)
{
    enum misfortune { POWER_CUT, SAME_IMAGE, OLDER_IMAGE };
    for (const misfortune what : {POWER_CUT, SAME_IMAGE, OLDER_IMAGE}) {
        SCOPED_TRACE(what);
        travelling_disks disks;
        const auto image_of = [&](char name) { return disks[name].peek(0, disks[name].blocks()); };
        disks.start("ab");
        filled_volume striped({.drives = {0, 1}});
        disks.stop();
        const bytes older = image_of('b');
        disks.start("ab");
        striped.refill(2);
        disks.stop();
        disks['c'].poke(0, image_of('a'));
        disks['d'].poke(0, image_of('b'));

        disks.start("cd", {.load = what != POWER_CUT});
        if (what == POWER_CUT) {
            ASSERT_TRUE(disks.run_until_cut_save(
                0, [&] { disks->load(); }, 100));
        } else {
            disks.stop();
            disks['d'].poke(0, what == SAME_IMAGE ? image_of('b') : older);
        }
        disks.start("cd");
        EXPECT_EQ(state_of(striped.unit), what == OLDER_IMAGE ? VOL_FAILED : VOL_OK);
        EXPECT_EQ(bool(striped.is_whole()), what != OLDER_IMAGE);
    }
}

// 'c' is lost, then somebody pulls 'b' by mistake, and 'd' replaces 'c' before 'b' is back.
TEST(NoOldData, AMirrorIsRebuiltOntoADiskThatHasReplacedOneHalfWithoutTheOther)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume neighbour({.drives = {0}});
    const filled_volume mirror({.level = raid1, .drives = {1, 2}});
    disks.start("ab");
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
    disks->pull(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_FAILED));
    disks.start("a.d");
    neighbour.refill(2);
    disks.start("abd");
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_EQ(host::find_volume(mirror.unit)->members, (std::vector<unsigned>{1, 2}));
    EXPECT_TRUE(neighbour.is_whole());
}

TEST(NoOldData, AnotherArraysDriveTellsThatAMirrorHalfIsStale)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const filled_volume bystander({.drives = {2}});
    pull_and_wait(disks, 1);
    mirror.refill(2);

    disks.start(".bc");
    EXPECT_EQ(state_of(0), VOL_FAILED);
    EXPECT_TRUE(bystander.is_whole());
    disks.start("abc");
    EXPECT_TRUE(volume_holds(0, 0, mirror.data));
}

// The pulled disk's loss is to be recorded on the other, which can't take the record either.
TEST(NoOldData, AWriteThatOneDiskMissedIsNotAnsweredUntilThatIsRecorded)
{
    for (u64 seed : seeds(2)) {
        rig r({.disks = 2, .data_blocks = 1024, .seed = seed});
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        r.disk(0).on_command([](const machine::ata_command &command) {
            const bool of_record = command.is_write() && command.lba >= 1024;
            return machine::fault{of_record ? machine::fault::unreadable : machine::fault::none};
        });
        r.pull(1);
        EXPECT_FALSE(host::write_blocks(0, 0, random_blocks(384, seed)));

        r.cut_power();
        r.disk(0).on_command({});
        r.plug(1, r.disk(1));
        r.restart();
        mirror.refill(2);
        EXPECT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(mirror.is_whole());
    }
}

// 'c' has replaced 'b', and then an image of 'a' from before was put back.
TEST(NoOldData, AnImageFromBeforeAllThatARecordRemembersIsNotServed)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    const bytes old_data = mirror.data;
    disks.stop();
    const bytes old_image = disks['a'].peek(0, disks['a'].blocks());
    disks.start("ac");
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    mirror.refill(2);
    disks.start("ac");
    save_the_record(mirror.unit);
    disks.stop();
    forget_ages(disks['c'], mirror.unit);
    disks['a'].poke(0, old_image);

    disks.start("ac");
    EXPECT_FALSE(volume_holds(mirror.unit, 0, old_data));
    EXPECT_TRUE(same_blocks(disks['c'].peek(0, 384), mirror.data));
}

}  // namespace
}  // namespace tarvo::test
