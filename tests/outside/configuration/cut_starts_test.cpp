// The power fails while a start gives the disks their records.
#include "firmware/records/volumes/ris.h"
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

// The power cuts a save before it reaches 'b', which then goes on with a new disk until its count is one behind.
TEST(StartThatWasCut, AHalfWithANewPartnerIsNotTakenForOneThatHasMissedASave)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    const filled_volume bystander({.drives = {2}});
    disks.start("..c");
    for (int save = 0; save < 20; save++)
        save_the_record(bystander.unit);

    cut_the_load_at(disks, 'b', "abc");

    disks.start("db");
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    mirror.refill(2);
    const auto save_count = [&](char name) { return stored_record(disks[name]).get(stored_record::SAVE_COUNT, 4); };
    while (save_count('b') + 1 < save_count('a'))
        save_the_record(mirror.unit);
    ASSERT_EQ(save_count('b') + 1, save_count('a'));

    disks.start("dbca");
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_TRUE(bystander.is_whole());
}

// The save that calls a rebuilt disk good may have reached that disk alone. If the first write after the start began at
// that moment too, the disk's record is two numbers ahead of the other's.
TEST(StartThatWasCut, ANewMemberThatOnlyGotACutSaveIsBuiltAgain)
{
    constexpr size_t WRITING = stored_record::cfg(0) + offsetof(logical_data, writing);
    constexpr size_t AGE = stored_record::cfg(0) + offsetof(logical_data, age);
    for (const bool new_signature : {false, true}) {
        bool cut = true;
        for (int written = 0; cut; written++) {
            SCOPED_TRACE(testing::Message() << written << " writes" << (new_signature ? ", then a change" : ""));
            travelling_disks disks;
            disks.start("ab");
            filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
            cut = cut_after_saves(disks, "ac", written);
            stored_record record(disks['c']);
            if (cut && !record.is_blank() && record.get(AGE, 4) != stored_record(disks['a']).get(AGE, 4)) {
                record.set(WRITING, record.get(WRITING, 4) + (2 << 16), 4);
                record.seal();
                record.write_both_copies(disks['c']);
            }

            disks.start("a.d");
            mirror.refill(2);
            if (new_signature)
                host::create_volume({.drives = {2}});

            disks.start("ac");
            EXPECT_TRUE(reaches_state(0, VOL_OK));
            for (char half : {'a', 'c'})
                EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
        }
    }
}

// The start that was cut has given only 'd' its record. Then 'c' goes on alone.
TEST(StartThatWasCut, DisputesNothing)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = host::raid_level::raid1_triple, .drives = {0, 1, 2}, .alter = never_scan});
    ASSERT_TRUE(cut_after_saves(disks, "abd", 1));
    ASSERT_FALSE(stored_record(disks['d']).is_blank());
    disks.start("..c");
    mirror.refill(2);

    disks.start("abcd");
    EXPECT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(mirror.is_whole());
}

// As before, 'd' has got the record of a start that was cut. The volume has gone on with 'e' instead and lost it, and
// the save that says so is cut too.
TEST(StartThatWasCut, DisputesNothingAfterAnotherCut)
{
    bool cut = true;
    for (int written = 0; cut; written++) {
        SCOPED_TRACE(written);
        travelling_disks disks;
        disks.start("abc");
        filled_volume volume({.level = raid5, .drives = {0, 1, 2}, .alter = never_scan});
        ASSERT_TRUE(cut_after_saves(disks, "abd", 1));
        disks.start("ebc");
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        volume.refill(2);
        cut = cut_after_saves(disks, ".bc", written);

        disks.start(".bcd");
        EXPECT_TRUE(reaches_state(0, VOL_DEGRADED));
        EXPECT_TRUE(volume_holds(0, 0, volume.data));
    }
}

// Both halves have been written alone, and the power fails in the saves that give one of them a new partner.
TEST(StartThatWasCut, DoesNotDecideADispute)
{
    bool cut = true;
    for (int written = 0; cut; written++) {
        SCOPED_TRACE(written);
        travelling_disks disks;
        disks.start("ab");
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        disks.start("a");
        mirror.refill(2);
        disks.start(".b");
        mirror.refill(3);
        cut = cut_after_saves(disks, "cb", written);

        disks.start("cba");
        disks.start("cb");
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
    }
}

TEST(StartThatWasCut, ADiskThatOnlyGotACutSaveTakesNoMembersPlace)
{
    for (const bool new_signature : {false, true}) {
        SCOPED_TRACE(new_signature);
        travelling_disks disks;
        disks.start("ab");
        filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
        ASSERT_TRUE(cut_after_saves(disks, "cb", 1));
        ASSERT_FALSE(stored_record(disks['c']).is_blank());

        disks.start("ab");
        mirror.refill(2);
        for (int save = 0; save < 4; save++)
            save_the_record(0);
        if (new_signature)
            host::create_volume({.drives = {0, 1}});
        disks.start("abc");
        EXPECT_TRUE(mirror.is_whole());
        EXPECT_EQ(host::find_volume(0)->members, (std::vector{0u, 1u}));
    }
}

// A start without 'a' was cut when only 'c' had the record. Then 'a' was put back and written, and now 'b' is away.
TEST(StartThatWasCut, DoesNotMakeADiskOldThatWasWrittenSince)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    ASSERT_TRUE(cut_after_saves(disks, "cb", 1));
    ASSERT_FALSE(stored_record(disks['c']).is_blank());
    disks.start("ab");
    mirror.refill(2);

    disks.start("ac");
    EXPECT_EQ(state_of(mirror.unit), VOL_WRONG_REPLACE);
    disks.start("a");
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

// The power went twice when only 'a' had heard of a write to 'c', and only 'b' has heard of the next.
TEST(StartThatWasCut, AVolumeWithoutAnyDiskKeepsNoOtherFromBeingServed)
{
    travelling_disks disks;
    disks.start("abc");
    const filled_volume striped({.drives = {0, 1}}), mirror({.level = raid1, .drives = {0, 1}});
    filled_volume absent({.drives = {2}});
    for (int cut = 0; cut < 2; cut++) {
        rig &r = disks.start("abc");
        for (char name : {'b', 'c'})
            disks[name].on_command([&r](const machine::ata_command &command) {
                const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
                return saves ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
            });
        ASSERT_TRUE(r.run_until_power_cut([&] { std::ignore = host::write_blocks(absent.unit, 0, absent.data); }));
        for (char name : {'b', 'c'})
            disks[name].on_command({});
    }

    disks.start(".bc");
    absent.refill(2);
    disks.start("ab");
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_OK));
    EXPECT_TRUE(mirror.is_whole());
    EXPECT_TRUE(striped.is_whole());
    disks.start("abc");
    EXPECT_TRUE(absent.is_whole());
}

// A save has only reached 'c' when the power fails. 'b' then goes on without 'a', and its record has the same count.
TEST(StartThatWasCut, ADiskThatWentOnAloneIsNotTakenForOneThatACutSaveMissed)
{
    travelling_disks disks;
    disks.start("abcd");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .alter = never_scan});
    host::create_volume({.drives = {2}});
    host::create_volume({.drives = {3}});
    std::vector<std::pair<char, stored_record>> missed_it;
    for (char name : {'a', 'b', 'd'})
        missed_it.emplace_back(name, disks[name]);
    save_the_record(0);
    disks.stop();
    for (const auto &[name, record] : missed_it)
        record.write_both_copies(disks[name]);

    disks.start(".b");
    mirror.refill(2);
    disks.stop();
    stored_record alone(disks['b']);
    alone.set_save_count(stored_record(disks['c']).get(stored_record::SAVE_COUNT, 4));
    alone.seal();
    alone.write_both_copies(disks['b']);

    // The power fails again as soon as 'b' could have been given the record of 'c', in which 'a' is good.
    cut_the_load_at(disks, 'd', "..cbd");

    disks.start("abcd");
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    for (char half : {'a', 'b'})
        EXPECT_TRUE(same_blocks(disks[half].peek(0, 384), mirror.data)) << half;
}

}  // namespace
}  // namespace tarvo::test
