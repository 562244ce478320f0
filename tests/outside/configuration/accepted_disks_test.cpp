// The host accepts a failed volume's disks: those with the latest data, and no others.
#include "host/repair.h"
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

// The blank disk has become a member of the mirror, so the record no longer knows 'b'.
TEST(AcceptedDisks, OneWhosePlaceAnotherVolumeHasFilledIsAcceptedBack)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume striped({.drives = {0, 1}});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    for (int start = 0; start < 2; start++) {
        disks.start("ax");
        ASSERT_TRUE(reaches_state(1, VOL_OK));
        EXPECT_EQ(state_of(0), VOL_FAILED);
    }

    disks.start("ab");
    EXPECT_EQ(state_of(0), VOL_FAILED);
    accept_media(0);
    EXPECT_TRUE(striped.is_whole());
    EXPECT_TRUE(volume_holds(1, 0, mirror.data));
}

// 'x' stands in the bay of 'b'.
TEST(AcceptedDisks, OneInAnotherBayIsNotGivenUpForTheDiskInItsOwn)
{
    for (const bool since_the_start : {false, true}) {
        SCOPED_TRACE(since_the_start);
        travelling_disks disks;
        disks.start("ab");
        const filled_volume striped({.drives = {0, 1}});
        if (since_the_start) {
            const filled_volume mirror({.level = raid1, .drives = {0, 1}});
            disks.start("ax");
            ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
            disks.start("axb");
        } else {
            pull_and_wait(disks, 1);
            disks->plug(1, disks['x']);
            disks->plug(2, disks['b']);
            ASSERT_TRUE(eventually([] { return host::identify_drive(1) && host::identify_drive(2); }));
        }
        ASSERT_TRUE(eventually([] { return host::sense_unit_status(0).media_exchanged != 0; }));
        EXPECT_FALSE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {0})));
        EXPECT_EQ(state_of(0), VOL_FAILED);

        pull_and_wait(disks, 2);
        pull_and_wait(disks, 1);
        disks->plug(1, disks['b']);
        ASSERT_TRUE(eventually([] { return host::identify_drive(1).has_value(); }));
        accept_media(0);
        EXPECT_TRUE(striped.is_whole());
    }
}

// The mirror has given the bay of 'a' to 'x', and 'a' stands in that of 'c'. It may have waited for the host before.
TEST(AcceptedDisks, OneInAnotherMembersBayIsNotTakenForThatMember)
{
    for (const bool has_waited : {false, true}) {
        SCOPED_TRACE(has_waited);
        travelling_disks disks;
        disks.start("abc");
        filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
        const filled_volume mirror({.level = raid1, .drives = {0, 1}});
        disks.start("ab");
        parity.refill(2);
        if (has_waited) {
            pull_and_wait(disks, 0);
            disks.start("ab");
            EXPECT_EQ(state_of(0), VOL_FAILED);
            ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
        }
        disks.start(".b");
        disks.start("xb");
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

        disks.start("xba");
        EXPECT_FALSE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {0})));
        EXPECT_EQ(state_of(0), VOL_FAILED);

        pull_and_wait(disks, 0);
        disks.start("aby");
        accept_media(0);
        EXPECT_TRUE(volume_holds(parity.unit, 0, parity.data));
        EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
    }
}

// The mirror has given the bay of 'b' to 'x', and could use 'b' in that of 'c'.
TEST(AcceptedDisks, OneInAnotherMembersBayKeepsItsRecord)
{
    for (const bool since_the_start : {false, true}) {
        SCOPED_TRACE(since_the_start);
        travelling_disks disks;
        disks.start("abc");
        const filled_volume striped({.drives = {0, 1}});
        const filled_volume mirror({.level = raid1, .drives = {1, 2}});
        disks.start("axc");
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));

        if (since_the_start) {
            pull_and_wait(disks, 2);
            disks->plug(2, disks['b']);
            ASSERT_TRUE(eventually([] { return host::identify_drive(2).has_value(); }));
        } else {
            disks.start("axb");
        }
        EXPECT_EQ(state_of(striped.unit), VOL_FAILED);
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));

        pull_and_wait(disks, 2);
        pull_and_wait(disks, 1);
        disks->plug(1, disks['b']);
        ASSERT_TRUE(eventually([] { return host::identify_drive(1).has_value(); }));
        accept_media(0);
        EXPECT_TRUE(striped.is_whole());
    }
}

TEST(AcceptedDisks, AcceptingAVolumeThatFailedUnderLoadBelievesOnlyThoseThatLeftLast)
{
    for (const auto &[level, members] : {std::pair{raid5, std::vector{0u, 1u, 2u}}, {raid1, {0, 1, 2, 3}}}) {
        travelling_disks disks;
        disks.start("abcd");
        filled_volume volume({.level = level, .drives = members});
        pull_and_wait(disks, 0);
        volume.refill(2);
        pull_and_wait(disks, 2);

        // 'x' is blank, and no substitute for the disk that has left last.
        disks->plug(0, disks['x']);
        msleep(20'000);
        EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {}));
        for (int start = 0; start < 2; start++) {
            disks.start("abcd");
            EXPECT_EQ(state_of(0), VOL_FAILED);
        }
        accept_media(0);
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        disks.start("ab.d");
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }
}

// The mirror has lived on its spare 'c' alone, which was back before the start.
TEST(AcceptedDisks, AcceptingAVolumeThatFailedOnItsSpareBelievesNoMemberThatLeftBefore)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .spares = {2}});
    pull_and_wait(disks, 0);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    pull_and_wait(disks, 1);
    mirror.refill(2);
    pull_and_wait(disks, 2);
    disks->plug(2, disks['c']);
    ASSERT_TRUE(eventually([] { return host::identify_drive(2).has_value(); }));
    save_the_record(0);

    disks.start("abc");
    accept_media(0);
    EXPECT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(mirror.is_whole());
}

// 'c' left last. It was back at the first start, and away at the next.
TEST(AcceptedDisks, OneThatWaitsForTheHostIsStillKnownAfterAnotherAbsence)
{
    for (const auto &[level, members] : {std::pair{raid5, std::vector{0u, 1u, 2u}}, {raid1, {0, 1, 2, 3}}}) {
        for (const auto &[last_start, state] : {std::pair{"abcd", VOL_OK}, {".bcd", VOL_DEGRADED}}) {
            for (const bool beside_another : {false, true}) {
                SCOPED_TRACE(testing::Message() << int(level) << " " << last_start << " " << beside_another);
                travelling_disks disks;
                disks.start("abcd");
                filled_volume volume({.level = level, .drives = members});
                if (beside_another)
                    host::create_volume({.level = raid1, .drives = {1, 2}});
                pull_and_wait(disks, 0);
                volume.refill(2);
                pull_and_wait(disks, 2);

                for (const char *bays : {"abcd", "ab.d", last_start}) {
                    disks.start(bays);
                    EXPECT_EQ(state_of(0), VOL_FAILED);
                }
                accept_media(0);
                EXPECT_TRUE(reaches_state(0, state));
                EXPECT_TRUE(volume.is_whole(state));
            }
        }
    }
}

// 'b' has missed writes, and 'c' hasn't. The mirror needs both, so they get new records while the parity volume waits.
TEST(AcceptedDisks, OneThatMissedWritesIsNotAcceptedForOneThatWasRecordedAnew)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
    const filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});
    disks.start("a.c");
    parity.refill(2);
    disks.start(".bc");
    pull_and_wait(disks, 2);
    disks->plug(2, disks['c']);
    msleep(20'000);
    for (const char *bays : {"a.c", "ab.", "abc"}) {
        disks.start(bays);
        EXPECT_EQ(state_of(parity.unit), VOL_FAILED) << bays;
    }
    accept_media(parity.unit);
    EXPECT_TRUE(volume_holds(parity.unit, 0, parity.data));
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
}

// 'a' has missed writes.
TEST(AcceptedDisks, AcceptingAMirrorWhoseHalvesWereBothPluggedInAfterTheStartBelievesTheLaterOne)
{
    for (const auto &order : {std::vector{0u, 1u}, {1u, 0u}}) {
        travelling_disks disks;
        disks.start("abz");
        const filled_volume resident({.drives = {2}});
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        pull_and_wait(disks, 0);
        mirror.refill(2);
        pull_and_wait(disks, 1);

        disks.start("..z");
        EXPECT_EQ(state_of(mirror.unit), VOL_FAILED);
        for (const unsigned bay : order) {
            disks->plug(bay, disks[static_cast<char>('a' + bay)]);
            ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
        }
        accept_media(static_cast<u8>(mirror.unit));
        ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
        EXPECT_TRUE(mirror.is_whole());
        for (const char half : {'a', 'b'})
            EXPECT_TRUE(same_blocks(disks[half].peek(host::find_volume(mirror.unit)->offset, 384), mirror.data))
                << half;
    }
}

// 'b' has missed writes, and is all that the start has found.
TEST(AcceptedDisks, AreNotAcceptedBesideAnOlderOneBeforeAnotherStart)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
    pull_and_wait(disks, 1);
    parity.refill(2);
    disks.start(".b");
    for (const unsigned bay : {0, 2})
        plug_and_wait(disks, bay);
    EXPECT_FALSE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {})));

    disks.start("abc");
    EXPECT_TRUE(reaches_state(parity.unit, VOL_OK));
    EXPECT_TRUE(parity.is_whole());
}

// 'x' is blank, and stands in the place of the member that is missing.
TEST(AcceptedDisks, AnOldImageOfOneIsAcceptedAtAnyStartWithoutABlankDiskBesideIt)
{
    for (const auto &[level, members, bays] :
         {std::tuple{raid1, std::vector{0u, 1u}, "xbz"}, {raid5, {0, 1, 3}, "abzx"}}) {
        for (const int starts : {1, 3}) {
            SCOPED_TRACE(testing::Message() << bays << " after start " << starts);
            travelling_disks disks;
            disks.start("abzc");
            const filled_volume volume({.level = level, .drives = members});
            const filled_volume other({.drives = {2}});
            if (level == raid5)  // for this the blank disk is needed, and gets a record
                host::create_volume({.level = raid1, .drives = {0, 3}});
            disks.stop();
            const stored_record old(disks['b']);
            disks.start("abzc");
            ASSERT_TRUE(ok(host::write_blocks(0, 0, volume.data)));
            disks.stop();
            old.write_both_copies(disks['b']);

            for (int start = 0; start < starts; start++) {
                disks.start(bays);
                EXPECT_EQ(state_of(0), VOL_FAILED);
            }
            accept_media(0);
            EXPECT_TRUE(reaches_state(0, VOL_OK));
            EXPECT_TRUE(volume.is_whole());
        }
    }
}

// 'x' has a record because the mirror needs it, and so looks like a member of the parity volume.
TEST(AcceptedDisks, OneThatIsBackIsAcceptedAfterARestartWithoutABlankDiskBesideIt)
{
    travelling_disks disks;
    disks.start("abcd");
    filled_volume parity({.level = raid5, .drives = {0, 1, 2}, .alter = never_scan});
    const filled_volume mirror({.level = raid1, .drives = {1, 3}});
    disks->pull(1);
    ASSERT_TRUE(reaches_state(parity.unit, VOL_DEGRADED));
    parity.refill(3);
    disks->pull(2);
    ASSERT_TRUE(reaches_state(parity.unit, VOL_FAILED));
    disks->plug(1, disks['x']);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    disks->plug(2, disks['c']);
    msleep(20000);

    disks.start("axcd");
    EXPECT_EQ(state_of(parity.unit), VOL_FAILED);
    accept_media(parity.unit);
    EXPECT_TRUE(reaches_state(parity.unit, VOL_OK));
    EXPECT_TRUE(parity.is_whole());
    EXPECT_TRUE(mirror.is_whole());
}

// 'c' was absent at one start, and 'b' at the next, where the mirror gave 'c' a new record.
TEST(AcceptedDisks, OneThatAnotherVolumeHasTakenBackIsAcceptedWithoutABlankDiskBesideIt)
{
    travelling_disks disks;
    disks.start("abc");
    const filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
    const filled_volume mirror({.level = raid1, .drives = {0, 2}});
    for (const char *bays : {"ab", "a.c", "axc"})
        disks.start(bays);
    EXPECT_EQ(state_of(parity.unit), VOL_FAILED);
    accept_media(0);
    EXPECT_TRUE(reaches_state(parity.unit, VOL_OK));
    EXPECT_TRUE(parity.is_whole());
    EXPECT_TRUE(mirror.is_whole());
}

// Nobody saw the disk leave: it was absent at one start, and the others at the next.
TEST(AcceptedDisks, OneThatMissedWritesIsNamedBeforeTheHostAcceptsIt)
{
    for (const auto &[level, others] : {std::pair{raid1, std::vector{1u}}, {raid5, {1, 2}}}) {
        rig r({.disks = 4, .data_blocks = 4096});
        host::create_volume({.level = host::raid_level::raid0, .drives = {3}});  // keeps the record meanwhile
        std::vector members{0u};
        members.insert(members.end(), others.begin(), others.end());
        filled_volume volume({.level = level, .drives = members});

        r.cut_power();
        r.pull(0);
        r.restart();
        volume.refill(2);
        r.cut_power();
        for (const unsigned bay : others)
            r.pull(bay);
        r.restart();

        const auto is_back = [&](unsigned bay) {
            r.plug(bay, r.disk(bay));
            return eventually([=] { return host::identify_drive(bay).has_value(); });
        };
        ASSERT_TRUE(is_back(0));
        ASSERT_TRUE(others.size() == 1 || is_back(others[1]));
        EXPECT_EQ(host::outdated_members(*host::find_volume(volume.unit)), std::vector{0u}) << "level " << int(level);

        // A tool that knows only the usual reply finds its reserved bytes empty.
        const bytes status = host::bmic_read(BMIC_SENSE_UNIT_STATUS, 1240, {static_cast<u8>(volume.unit)}).data;
        EXPECT_EQ(bytes(&status.at(1032), &status.at(1044)), bytes(12));

        r.pull(0);
        ASSERT_TRUE(eventually([] { return !host::identify_drive(0); }));
        ASSERT_TRUE(is_back(others[0]));
        EXPECT_TRUE(host::outdated_members(*host::find_volume(volume.unit)).empty());
        accept_media(static_cast<u8>(volume.unit));
        EXPECT_TRUE(volume.is_whole(VOL_DEGRADED));
    }
}

}  // namespace
}  // namespace tarvo::test
