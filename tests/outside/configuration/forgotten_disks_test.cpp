// The start has missed some disks, and they come back.
#include "host/repair.h"
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

TEST(ForgottenDisks, AVolumeThatTookNoWriteWithoutThemIsWholeWhenTheyAreBack)
{
    const struct {
        host::raid_level level;
        std::vector<unsigned> members;
        std::vector<const char *> starts;  // 'z' holds another array, 'x' is blank
    } cases[] = {
        {raid0, {0, 1}, {"b"}},
        {raid0, {0, 1}, {"axz", "xb", "z"}},
        {raid0, {0, 1, 2}, {"zc", "azc", "bz"}},
        {raid1, {0, 1}, {"z", "xz"}},
        {raid1, {0, 1, 2, 3}, {"zac", "db"}},
        {raid1_triple, {0, 1, 2}, {".z"}},
        {raid5, {0, 1, 2, 3}, {"d", "zbxd", "ca"}},
    };
    for (const auto &absence : cases) {
        SCOPED_TRACE(absence.starts[0]);
        travelling_disks disks;
        disks.start("abcdz");
        const filled_volume volume({.level = absence.level, .drives = absence.members});
        filled_volume other({.drives = {4}});

        for (const std::string_view bays : absence.starts) {
            disks.start(bays);
            EXPECT_EQ(state_of(0), VOL_FAILED);
            save_the_record(1);
            if (state_of(1) == VOL_OK)
                other.refill(bays.size() + 1);
        }
        disks.start("abcdz");
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(other.is_whole());
        EXPECT_TRUE(stored_record(disks['x']).is_blank());
    }
}

// The power fails in the save that comes before the first write, and they miss the next start.
TEST(ForgottenDisks, AreNotTakenForOldImagesOfThemselvesAfterASaveThatWasCut)
{
    for (const auto &[next_start, have_serial_numbers] :
         {std::pair{"..z", true}, {"a.z", true}, {".bz", true}, {"..z", false}}) {
        bool cut = true;
        for (int written = 0; cut; written++) {
            SCOPED_TRACE(testing::Message() << written << " writes, then " << next_start);
            travelling_disks disks(0, 1024, have_serial_numbers);
            disks.start("abz");
            const filled_volume striped({.drives = {0, 1}}), other({.drives = {2}});
            disks.start("abz");
            cut = disks.run_until_cut_save(written,
                                           [&] { std::ignore = host::write_blocks(striped.unit, 0, striped.data); });
            disks.start(next_start);
            for (int save = 0; save < 3; save++)
                save_the_record(other.unit);
            disks.start("abz");
            EXPECT_TRUE(striped.is_whole());
        }
    }
}

// A write waits behind the save on the slow 'z', and by then 'a' has left for another server.
TEST(ForgottenDisks, OneIsNotRefusedForAWriteThatCameTooLateForIt)
{
    travelling_disks disks;
    disks.start("az");
    filled_volume volume({.drives = {0}});
    const filled_volume other({.drives = {1}});

    disks.start("az");
    disks['z'].answer_late(5 * NS_PER_SECOND);
    {
        const thread first("first", [&] { EXPECT_TRUE(ok(host::write_blocks(other.unit, 0, other.data))); });
        msleep(1000);
        const thread late("late", [&] { EXPECT_FALSE(ok(host::write_blocks(volume.unit, 0, other.data))); });
        msleep(1000);
        disks->pull(0);
    }
    disks['z'].answer_late(0);
    disks.start("a", OTHER_NVRAM);
    volume.refill(2);
    disks.start("az");
    EXPECT_TRUE(volume.is_whole());
}

// Whether 'b' is an old image or was missed by a save, 'a' has a record that counts on it, and its own is from long
// before.
TEST(ForgottenDisks, OneThatTheSaveOnItsReturnHasMissedIsNotTakenForAnOldImageOfItself)
{
    for (const bool is_old_image : {false, true}) {
        SCOPED_TRACE(is_old_image);
        travelling_disks disks;
        disks.start("abcd");
        filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
        const filled_volume bystander({.drives = {3}});
        disks.start("..cd");
        for (int save = 0; save < 3; save++)
            save_the_record(bystander.unit);
        disks.stop();

        if (is_old_image) {
            const stored_record record(disks['b']);
            const bytes data = disks['b'].peek(0, 1024);
            disks.start("ab.d");
            parity.refill(2);
            disks.stop();
            record.write_both_copies(disks['b']);
            disks['b'].poke(0, data);
        } else {
            cut_the_load_at(disks, 'b', "ab.d");
        }

        disks.start("ab");
        if (is_old_image)
            EXPECT_EQ(state_of(parity.unit), VOL_FAILED);
        else
            EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
    }
}

TEST(ForgottenDisks, AVolumeKeepsTheSpareThatItLivesOnAndKnowsWhichMemberIsStale)
{
    travelling_disks disks;
    disks.start("abcd");
    filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = {3}});
    pull_and_wait(disks, 0);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    parity.refill(2);

    for (const char *bays : {"d", "ad", "ac"}) {
        disks.start(bays);
        EXPECT_EQ(state_of(0), VOL_FAILED) << bays;
        save_the_record(0);
    }
    disks.start("db");
    EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
}

TEST(ForgottenDisks, AreWaitedForWithAStrangerInTheirBayThatAFailedVolumeSharesToo)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume failed({.drives = {0, 1}});
    host::fail_drive(1);
    disks.start("ab");
    ASSERT_EQ(host::find_volume(failed.unit)->state, VOL_FAILED);
    const filled_volume well({.drives = {0, 1}}, 2);

    disks.start("ac");
    EXPECT_EQ(host::find_volume(well.unit)->state, VOL_FAILED);
    for (int save = 0; save < 3; save++)
        save_the_record(well.unit);
    disks.start("ab");
    EXPECT_TRUE(well.is_whole());
}

// Two volumes share the spare 'f'. One lives on it and lies dormant, and the other takes the new disk that stands in
// its bay.
TEST(ForgottenDisks, ASpareThatAnotherVolumeHasReplacedCostsNobodyTheConfiguration)
{
    const auto runs = [](const filled_volume &volume) {
        return eventually([&] {
            const auto info = host::find_volume(volume.unit);
            return info && info->state == VOL_OK;
        });
    };
    travelling_disks disks;
    disks.start("abcdef");
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}, .spares = {5}});
    const filled_volume parity({.level = host::raid_level::raid5, .drives = {2, 3, 4}, .spares = {5}}, 2);
    disks->pull(4);
    ASSERT_TRUE(eventually([&] { return !host::find_volume(parity.unit)->active_spares.empty(); }));
    ASSERT_TRUE(runs(parity));

    disks.start("a.c...");
    disks->plug(5, disks['g']);
    msleep(30'000);
    for (int start = 0; start < 3; start++) {
        disks.start("a.c..g");
        ASSERT_TRUE(runs(mirror)) << "start " << start;
        EXPECT_TRUE(mirror.is_whole());
    }
    disks.start("a.cde.");
    ASSERT_TRUE(host::find_volume(parity.unit));
    EXPECT_TRUE(volume_holds(parity.unit, 0, parity.data));
}

// 'e' goes on standing in for 'c', and has taken the place of 'a' in the mirror for good.
TEST(ForgottenDisks, ARoamingSpareThatAnotherVolumeLivesOnCostsNobodyTheConfiguration)
{
    travelling_disks disks;
    disks.start("abcde");
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2, 3}, .spares = {4}});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}, .spares = {4}, .alter = [](config_buffer &buffer) {
                                    buffer.more_unit_flags = UNIT_ROAMING_SPARES;
                                }});
    pull_and_wait(disks, 2);
    ASSERT_TRUE(eventually([&] { return !host::find_volume(parity.unit)->active_spares.empty(); }));
    ASSERT_TRUE(reaches_state(parity.unit, VOL_OK));

    disks.start(".b..e");
    EXPECT_EQ(state_of(parity.unit), VOL_FAILED);
    ASSERT_TRUE(eventually([&] { return host::find_volume(mirror.unit)->members[0] == 4; }));
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

    disks.start("ab.de");
    ASSERT_EQ(host::list_volumes().size(), 2u);
    EXPECT_TRUE(volume_holds(parity.unit, 0, parity.data));
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
}

// 'd' stands in for 'c', and has taken its place in the mirror for good. While 'a' is away, 'x' replaces 'd' there. The
// bay of 'c' stays empty, or gets a new disk too.
TEST(ForgottenDisks, ASpareIsNotTakenForTheDiskWithWhichAnotherVolumeHasReplacedIt)
{
    const auto roaming = [](config_buffer &buffer) { buffer.more_unit_flags = UNIT_ROAMING_SPARES; };
    for (const auto &[without_a, all, state] : {std::tuple{".b.x", "ab.x", VOL_DEGRADED}, {".byx", "abyx", VOL_OK}}) {
        SCOPED_TRACE(all);
        travelling_disks disks;
        disks.start("abcd");
        const filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = {3}});
        const filled_volume mirror({.level = raid1, .drives = {1, 2}, .spares = {3}, .alter = roaming});
        pull_and_wait(disks, 2);
        ASSERT_TRUE(reaches_state(parity.unit, VOL_OK));
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

        for (const char *bays : {".b", without_a}) {
            disks.start(bays);
            EXPECT_EQ(state_of(parity.unit), VOL_FAILED);
        }
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

        disks.start(all);
        EXPECT_TRUE(reaches_state(parity.unit, state));
        EXPECT_TRUE(parity.is_whole(state));
        EXPECT_TRUE(mirror.is_whole());
    }
}

// 'c' has left the parity volume, and the mirror lives on it.
TEST(ForgottenDisks, ALostMemberThatHasBecomeAnothersSpareCostsNobodyTheConfiguration)
{
    travelling_disks disks;
    disks.start("abcdef");
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .spares = {5}});
    const filled_volume mirror({.level = raid1, .drives = {3, 4}, .spares = {5}});
    disks.start("abcde");
    pull_and_wait(disks, 2);
    disks.start("...d...c");
    host::set_spares(mirror.unit, {7});
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

    disks.start("ab.....c");
    ASSERT_EQ(host::list_volumes().size(), 2u);
    EXPECT_TRUE(volume_holds(parity.unit, 0, parity.data));
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
}

// 'a' was taken into another array's mirror, and is back in its own without anything of that.
TEST(ForgottenDisks, OneThatWasOverwrittenElsewhereIsNeverTakenForWhatItWas)
{
    travelling_disks disks;
    disks.start("abc");
    const filled_volume striped({.drives = {0, 1, 2}});
    disks.start("...de", OTHER_NVRAM);
    const filled_volume mirror({.level = raid1, .drives = {3, 4}});
    disks.start("...ae", OTHER_NVRAM);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    for (const char *bays : {"xyz.b", "xy.ac", "..b.a", "c.b.a"}) {
        disks.start(bays);
        save_the_record(0);
        EXPECT_EQ(state_of(0), VOL_FAILED) << bays;
    }
}

// The record has been saved exactly once without 'b'.
TEST(ForgottenDisks, OneThatReturnsToAnotherBayKeepsItsRecord)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    disks.start("a");
    disks.stop();
    stored_record record(disks['b']);
    record.set_save_count(stored_record(disks['a']).get(stored_record::SAVE_COUNT, 4) - 1);
    record.seal();
    record.write_both_copies(disks['b']);

    disks.start("a.b");
    save_the_record(0);
    disks.start("..b");
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

// 'c' was replaced, and started alone once.
TEST(ForgottenDisks, ContradictNobodyHoweverLongTheyHaveBeenAway)
{
    travelling_disks disks;
    disks.start("abc");
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .alter = never_scan});
    disks.start("abd");
    ASSERT_TRUE(reaches_state(parity.unit, VOL_OK));
    disks.start("c");
    disks.stop();
    for (char member : {'a', 'b', 'd'})
        forget_ages(disks[member], parity.unit);

    disks.start("abdc");
    EXPECT_TRUE(parity.is_whole());
}

// 'a' and 'b' leave a controller that stays on, are written on another, and come back. Of a mirror only 'a' is written.
TEST(ForgottenDisks, ThatWereWrittenElsewhereKeepTheirRecordsForAnotherStart)
{
    enum { ALONE, BESIDE_ONE_THAT_RUNS, DELETED, MIRRORS };
    for (const auto story : {ALONE, BESIDE_ONE_THAT_RUNS, DELETED, MIRRORS}) {
        SCOPED_TRACE(story);
        travelling_disks disks;
        const auto contents = [&] {
            disks.stop();
            return std::array{disks['a'].peek(0, disks['a'].blocks()), disks['b'].peek(0, disks['b'].blocks())};
        };
        const auto replace = [&](const auto &images) {
            disks['a'].poke(0, images[0]);
            disks['b'].poke(0, images[1]);
        };
        disks.start("abc");
        const host::volume_request request = story == MIRRORS
                                                 ? host::volume_request{.level = raid1, .drives = {0, 1}}
                                                 : host::volume_request{.level = raid5, .drives = {0, 1, 2}};
        filled_volume volumes[] = {filled_volume(request), filled_volume(request)};
        if (story == BESIDE_ONE_THAT_RUNS)
            host::create_volume({.level = raid1_triple, .drives = {0, 1, 2}});
        const auto here = contents();
        disks.start(story == MIRRORS ? "a" : "ab", OTHER_NVRAM);
        for (filled_volume &volume : volumes)
            volume.refill(2);
        const auto elsewhere = contents();

        replace(here);
        disks.start("abc");
        for (const unsigned bay : {0, 1})  // at once, so that no save knows of one alone
            disks->pull(bay);
        ASSERT_TRUE(eventually([] { return !host::identify_drive(0) && !host::identify_drive(1); }));
        replace(elsewhere);
        for (const unsigned bay : {1, 0})
            plug_and_wait(disks, bay);
        for (const filled_volume &volume : volumes) {
            EXPECT_FALSE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {static_cast<u8>(volume.unit)})));
            if (story == DELETED)
                host::delete_volume(volume.unit);
        }
        if (story == BESIDE_ONE_THAT_RUNS) {  // a rebuild onto them needs new records
            EXPECT_EQ(state_of(2), VOL_DEGRADED);
        }

        disks.start("abc");
        for (const filled_volume &volume : volumes) {
            if (story == DELETED) {
                EXPECT_FALSE(host::find_volume(volume.unit));
            } else {
                EXPECT_TRUE(reaches_state(volume.unit, VOL_OK));
                EXPECT_TRUE(volume.is_whole());
            }
        }
    }
}

// The record on 'b' says that the volume has failed, and is the later one.
TEST(ForgottenDisks, AVolumeWhoseOnlyDiskWasPulledIsWholeAtTheNextStart)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume single({.drives = {0}}), other({.drives = {1}});
    disks->pull(0);
    ASSERT_TRUE(reaches_state(single.unit, VOL_FAILED));
    disks.start("ab");
    EXPECT_TRUE(single.is_whole());
    EXPECT_TRUE(other.is_whole());
}

// 'a' has missed writes, and other firmware has saved the record that says that 'b' was pulled too.
TEST(ForgottenDisks, OneThatMissedWritesIsNotServedBesideTheLastWithoutAHistory)
{
    travelling_disks disks;
    disks.start("abz");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    const filled_volume other({.drives = {2}});
    disks.start(".bz");
    mirror.refill(2);
    pull_and_wait(disks, 1);
    disks.stop();
    save_with_other_firmware(disks['z']);

    disks.start("abz");
    EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK));
    for (const char half : {'a', 'b'})
        EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
}

// 'c' has a plain copy of the image of 'b', and is alone at one start.
TEST(ForgottenDisks, OneThatWasCopiedOntoAnotherIsKnownOnThat)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume striped({.drives = {0, 1}});
    disks.stop();
    disks['c'].poke(0, disks['b'].peek(0, disks['b'].blocks()));
    for (const char *bays : {"ac", ".c", "ac"})
        disks.start(bays);
    EXPECT_TRUE(striped.is_whole());
}

// 'c' left so long ago that the others' record has forgotten the time, and only 'd', which left later, knows of it.
TEST(ForgottenDisks, OneThatLeftLongAgoIsKnownByOneThatHasLeftSince)
{
    travelling_disks disks;
    disks.start("ac");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const auto replace = [&](unsigned bay, std::string_view disks_in_turn) {
        for (const char name : disks_in_turn) {
            pull_and_wait(disks, bay);
            disks->plug(bay, disks[name]);
            ASSERT_TRUE(reaches_state(0, VOL_OK));
        }
    };
    replace(1, "d");
    replace(0, "eeee");
    replace(1, "ffff");
    mirror.refill(2);
    disks.start("efcd");
    EXPECT_TRUE(mirror.is_whole());
}

// The mirror has given the bay of 'b' to 'x', and 'a' is the only one that hasn't met 'b' since.
TEST(ForgottenDisks, OneThatIsBackInItsPlaceIsNotGivenUpForADiskThatHasMissedThat)
{
    travelling_disks disks;
    disks.start("abc");
    const filled_volume striped({.drives = {0, 1}});
    const filled_volume mirror({.level = raid1, .drives = {1, 2}});
    for (const char *bays : {"axc", "axy", ".bxy"}) {
        disks.start(bays);
        EXPECT_TRUE(reaches_state(mirror.unit, VOL_OK)) << bays;
    }
    disks.start("abxy");
    EXPECT_TRUE(striped.is_whole());
    EXPECT_TRUE(mirror.is_whole());
}

}  // namespace
}  // namespace tarvo::test
