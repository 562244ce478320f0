// The start meets drives that have been apart: it serves the newest data or none, and spoils nothing that it refuses.
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/ris.h"
#include "host/repair.h"
#include "tests/support/filled_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

void pull_and_wait(travelling_disks &disks, unsigned bay)
{
    disks->pull(bay);
    ASSERT_TRUE(eventually([&] { return !host::identify_drive(bay); }));
}

// Into its own bay. The volumes look at it a moment later.
void plug_and_wait(travelling_disks &disks, unsigned bay)
{
    disks->plug(bay, disks[static_cast<char>('a' + bay)]);
    ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
    msleep(5000);
}

void accept_media(u8 unit)
{
    ASSERT_TRUE(eventually([&] { return host::sense_unit_status(unit).media_exchanged != 0; }));
    EXPECT_TRUE(ok(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {unit})));
    EXPECT_TRUE(ok(host::rescan()));
}

volume_state_code state_of(unsigned unit)
{
    return host::sense_unit_status(unit).unit_status;
}

// The power fails in the load, when the record is about to reach this disk.
void cut_the_load_at(travelling_disks &disks, char name, std::string_view bays)
{
    rig &r = disks.start(bays, {.load = false});
    disks[name].on_command([&r](const machine::ata_command &command) {
        const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
        return saves ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut([&] { r.load(); }));
    disks[name].on_command({});
}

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

// Other firmware keeps no history when it saves the record.
void save_with_other_firmware(machine::disk &disk)
{
    stored_record record(disk);
    record.set(stored_record::SAVE_COUNT, record.get(stored_record::SAVE_COUNT, 4) + 1, 4);
    record.seal();
    record.write_both_copies(disk);
}

TEST(NoOldData, HalvesThatEachWentOnAloneAreRefusedUntilOneIsTakenOut)
{
    for (const auto &[more_saves, with_other_firmware] : {std::pair{0u, false}, {1, false}, {3, false}, {1, true}}) {
        SCOPED_TRACE(testing::Message() << more_saves << (with_other_firmware ? " with other firmware" : ""));
        travelling_disks disks;
        disks.start("ab");
        filled_volume mirror({.level = raid1, .drives = {0, 1}});
        filled_volume stale = mirror;
        pull_and_wait(disks, 1);
        mirror.refill(2);
        disks.start("b");
        for (unsigned save = 0; save < more_saves; save++)
            save_the_record(0);
        disks.stop();
        if (with_other_firmware)
            for (char half : {'a', 'b'})
                save_with_other_firmware(disks[half]);

        const auto before = disks.contents("ab");
        for (const auto &[bays, machine] :
             {std::pair{"ba", machine_choice{}}, {"ab", NO_NVRAM}, {"a.b", OTHER_NVRAM}}) {
            disks.start(bays, machine);
            EXPECT_EQ(state_of(0), VOL_WRONG_REPLACE);
            EXPECT_FALSE(volume_holds(0, 0, stale.data));
            EXPECT_THROW(host::create_volume({.drives = {0}}), host::configuration_refused);
            host::fail_drive(0);
            msleep(5000);
        }
        disks.stop();
        EXPECT_TRUE(disks.contents("ab") == before);

        disks.start("a");
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));

        // Whoever wants neither side can start over.
        disks.start("ab");
        EXPECT_EQ(state_of(0), VOL_WRONG_REPLACE);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_CLEAR_CONFIG, bytes_of(clear_config_buffer{CLEAR_VOLUMES}))));
        EXPECT_TRUE(filled_volume({.level = raid1, .drives = {0, 1}}).is_whole());
    }
}

// The first to be back serves the volume before it has the record.
TEST(NoOldData, MembersThatComeBackTogetherAreNotTakenForOnesThatWentOnAlone)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});
    for (const unsigned bay : {0, 1}) {
        pull_and_wait(disks, bay);
        mirror.refill(bay);
    }
    const bytes record = stored_record(disks['b']).data;
    disks['a'].on_command([](const machine::ata_command &command) {
        const bool saves = command.is_write() && command.blocks() >= stored_record::BLOCKS;
        return machine::fault{.delay_ns = saves ? NS_PER_SECOND : 0};
    });
    disks->plug(0, disks['a']);
    disks->plug(1, disks['b']);
    EXPECT_TRUE(eventually([&] {
        const host::volume_info volume = *host::find_volume(mirror.unit);
        EXPECT_FALSE(host::service_of(record, volume)->has_gone_on);
        return volume.state == VOL_OK;
    }));
}

// Each step fills or empties a bay. If the volume is FAILED at the end, the host accepts what is there.
TEST(NoOldData, ADiskHasGoneOnApartIfTheHostHasAcceptedDataThatLacksItsOwn)
{
    const struct {
        host::volume_request volume;
        std::vector<const char *> steps;
        std::string apart, not_apart;
    } cases[] = {
        {{.level = raid1, .drives = {0, 1}}, {"0."}, "", "a"},
        {{.level = raid1, .drives = {0, 1}, .spares = {2}}, {"0.", "1."}, "", "ab"},
        {{.level = raid1_triple, .drives = {0, 1, 2}}, {"0.", "1.", "2.", "0a"}, "bc", ""},
        {{.level = raid1_triple, .drives = {0, 1, 2}}, {"0.", "1.", "2.", "1b"}, "c", "a"},
        {{.level = raid1, .drives = {0, 1}}, {"0.", "1.", "0x", "1y"}, "ab", ""},
        {{.level = raid5, .drives = {0, 1, 2}}, {"0.", "1.", "0a", "1x"}, "b", ""},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(&it - cases);
        travelling_disks disks;
        disks.start("abc");
        const filled_volume volume(it.volume);
        for (const std::string_view step : it.steps) {
            const unsigned bay = step[0] - '0';
            if (step[1] == '.')
                pull_and_wait(disks, bay);
            else
                disks->plug(bay, disks[step[1]]);
            msleep(20'000);
        }
        if (state_of(volume.unit) == VOL_FAILED)
            accept_media(volume.unit);
        for (const bool apart : {true, false})
            for (const char name : apart ? it.apart : it.not_apart) {
                const auto service = host::service_of(stored_record(disks[name]).data, *host::find_volume(volume.unit));
                EXPECT_TRUE(service->had_data) << name;
                EXPECT_EQ(service->has_gone_on, apart) << name;
            }
    }
}

// A backup of both halves has been restored, and one of the disks that were written since is still there.
TEST(NoOldData, ADiskHasGoneOnApartIfItWasWrittenAfterTheOthersWereCopied)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    disks.stop();
    const stored_record backup[] = {stored_record(disks['a']), stored_record(disks['b'])};
    disks.start("ab");
    mirror.refill(2);
    disks.stop();
    const bytes newer = stored_record(disks['b']).data;
    for (const char half : {'a', 'b'})
        backup[half - 'a'].write_both_copies(disks[half]);

    disks.start("ab");
    mirror.refill(3);
    pull_and_wait(disks, 1);
    const host::volume_info volume = *host::find_volume(mirror.unit);
    EXPECT_TRUE(host::service_of(newer, volume)->has_gone_on);
    for (const bytes &known : {stored_record(disks['b']).data, backup[1].data})
        EXPECT_FALSE(host::service_of(known, volume)->has_gone_on);
}

TEST(NoOldData, HalvesThatWereStartedAloneButNotWrittenAreOneMirrorAgain)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    for (const char *bays : {"a", ".b", "ab"}) {
        disks.start(bays);
        EXPECT_TRUE(volume_holds(0, 0, mirror.data)) << bays;
    }
    EXPECT_TRUE(reaches_state(0, VOL_OK));
}

// The power fails when 'b' has the record by which it is rebuilt.
TEST(NoOldData, AHalfThatWasStartedAloneButNotWrittenCanBeAcceptedWithoutTheOther)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    for (const char *bays : {"a", ".b"}) {
        disks.start(bays);
        save_the_record(mirror.unit);
    }
    cut_the_load_at(disks, 'a', "ab");
    disks.start(".b");
    accept_media(mirror.unit);
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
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

// 'b' has the latest data, and somebody has noticed that 'a' runs alone.
TEST(NoOldData, AMirrorsHalfThatTakesTheOthersPlaceIsNotOverwritten)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = raid1, .drives = {0, 1}});
    pull_and_wait(disks, 0);
    mirror.refill(2);
    disks.start("a");
    pull_and_wait(disks, 0);
    plug_and_wait(disks, 1);
    disks.start("ab");
    EXPECT_EQ(state_of(mirror.unit), VOL_WRONG_REPLACE);
    disks.start(".b");
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
}

// 'b' has missed writes, and the record on 'a' counts on 'c' alone.
TEST(NoOldData, AThirdThatWasStartedAloneButNotWrittenIsStillLaterThanAnOldOne)
{
    travelling_disks disks;
    disks.start("abcd");
    const filled_volume other({.drives = {0}});
    filled_volume mirror({.level = raid1_triple, .drives = {1, 2, 3}});
    disks.start("a.cd");
    mirror.refill(2);
    for (const char *bays : {"a.c", "...d", "ab.d"}) {
        disks.start(bays);
        save_the_record(mirror.unit);
    }
    EXPECT_TRUE(volume_holds(mirror.unit, 0, mirror.data));
}

TEST(NoOldData, ThirdsThatWentOnApartAreRefusedAlsoWithoutOneOfThem)
{
    for (const unsigned more_saves : {0, 1, 3, 8}) {
        SCOPED_TRACE(more_saves);
        travelling_disks disks;
        disks.start("abc");
        filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});
        pull_and_wait(disks, 2);
        mirror.refill(2);
        disks.start("c");
        for (unsigned save = 0; save < more_saves; save++)
            save_the_record(0);
        disks.stop();

        const auto before = disks.contents("ac");
        for (const char *bays : {"a.c", "c.a"}) {
            disks.start(bays);
            EXPECT_EQ(state_of(0), VOL_WRONG_REPLACE) << bays;
            msleep(5000);
        }
        disks.stop();
        EXPECT_TRUE(disks.contents("ac") == before);
        disks.start("ab");
        EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));
    }
}

TEST(NoOldData, AMirrorsHalvesThatEachWentOnWithASpareAreRefused)
{
    travelling_disks disks;
    disks.start("abc");
    filled_volume mirror({.level = raid1, .drives = {0, 1}, .spares = {2}, .alter = never_scan});
    disks.start("ab.d");
    for (const char *half : {".b.d", "a.c."}) {
        disks.start(half);
        mirror.refill(half[0]);
        msleep(20'000);
    }

    for (const char *bays : {"a.cd", "dbca"}) {
        disks.start(bays);
        EXPECT_EQ(state_of(0), VOL_WRONG_REPLACE) << bays;
    }
    disks.start("a.c");
    EXPECT_TRUE(volume_holds(0, 0, mirror.data));
}

TEST(NoOldData, WhoeverOverrulesADisputeIsNotServedFromBlankDisks)
{
    travelling_disks disks;
    disks.start("abcde");
    filled_volume mirror({.level = raid1_triple, .drives = {0, 1, 2}});
    const filled_volume bystander({.level = raid1, .drives = {3, 4}});
    disks.start("ab.de");
    mirror.refill(2);
    disks.start("..c");
    save_the_record(mirror.unit);

    disks.start("afcdg");
    ASSERT_EQ(state_of(mirror.unit), VOL_WRONG_REPLACE);
    EXPECT_TRUE(ok(host::bmic_write(BMIC_BYPASS_UNIT_STATE, {})));
    EXPECT_TRUE(ok(host::rescan()));
    for (const filled_volume &volume : {mirror, bystander}) {
        EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
        ASSERT_TRUE(reaches_state(volume.unit, VOL_OK));
    }
    EXPECT_TRUE(same_blocks(disks['f'].peek(0, 384), mirror.data));
    EXPECT_TRUE(same_blocks(disks['g'].peek(0, 384), bystander.data));
}

// The power cuts a save before it reaches 'b', which then goes on with a new disk until its count is one behind.
TEST(NoOldData, AHalfWithANewPartnerIsNotTakenForOneThatHasMissedASave)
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

// The power fails at a write of the record, on whichever disk, after `written` others. False when the load has ended
// without it.
bool cut_after_saves(travelling_disks &disks, std::string_view bays, int written)
{
    rig &r = disks.start(bays, {.load = false});
    for (char name = 'a'; name <= 'd'; name++)
        disks[name].on_command([&](const machine::ata_command &command) {
            const bool now = command.is_write() && command.blocks() >= stored_record::BLOCKS && written-- == 0;
            return now ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
        });
    const bool cut = r.run_until_power_cut([&] {
        r.load();
        msleep(5000);
    });
    for (char name = 'a'; name <= 'd'; name++)
        disks[name].on_command({});
    return cut;
}

// The save that calls a rebuilt disk good may have reached that disk alone. If the first write after the start began at
// that moment too, the disk's record is two numbers ahead of the other's.
TEST(NoOldData, ANewMemberThatOnlyGotACutSaveIsBuiltAgain)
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
TEST(NoOldData, AStartThatWasCutDisputesNothing)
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
TEST(NoOldData, AStartThatWasCutDisputesNothingAfterAnotherCut)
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
TEST(NoOldData, AStartThatWasCutDoesNotDecideADispute)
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

TEST(NoOldData, ADiskThatOnlyGotACutSaveTakesNoMembersPlace)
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
TEST(NoOldData, AStartThatWasCutDoesNotMakeADiskOldThatWasWrittenSince)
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
TEST(NoOldData, AVolumeWithoutAnyDiskKeepsNoOtherFromBeingServed)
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

// A save has only reached 'c' when the power fails. 'b' then goes on without 'a', and its record has the same count.
TEST(NoOldData, ADiskThatWentOnAloneIsNotTakenForOneThatACutSaveMissed)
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

// The blank disk has become a member of the mirror, so the record no longer knows 'b'.
TEST(ForgottenDisks, OneWhosePlaceAnotherVolumeHasFilledIsAcceptedBack)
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
TEST(ForgottenDisks, OneInAnotherBayIsNotGivenUpForTheDiskInItsOwn)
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
TEST(ForgottenDisks, OneInAnotherMembersBayIsNotTakenForThatMember)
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

// The mirror has given the bay of 'b' to 'x', and could use 'b' in that of 'c'.
TEST(ForgottenDisks, OneInAnotherMembersBayKeepsItsRecord)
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

TEST(ForgottenDisks, AcceptingAVolumeThatFailedUnderLoadBelievesOnlyThoseThatLeftLast)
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
TEST(ForgottenDisks, AcceptingAVolumeThatFailedOnItsSpareBelievesNoMemberThatLeftBefore)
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
TEST(ForgottenDisks, OneThatWaitsForTheHostIsStillKnownAfterAnotherAbsence)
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
TEST(ForgottenDisks, OneThatMissedWritesIsNotAcceptedForOneThatWasRecordedAnew)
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
TEST(ForgottenDisks, AcceptingAMirrorWhoseHalvesWereBothPluggedInAfterTheStartBelievesTheLaterOne)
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
TEST(ForgottenDisks, AreNotAcceptedBesideAnOlderOneBeforeAnotherStart)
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

// As if more sets of drives had served the volume by now than a record keeps.
void forget_ages(machine::disk &disk, unsigned unit)
{
    stored_record record(disk);
    for (unsigned age = 0; age < 14; age++)
        record.set(stored_record::cfg(unit) + stored_record::AGE + 4 * age, 1 + age, 4);
    record.seal();
    record.write_both_copies(disk);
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

// 'x' is blank, and stands in the place of the member that is missing.
TEST(ForgottenDisks, AnOldImageOfOneIsAcceptedAtAnyStartWithoutABlankDiskBesideIt)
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
TEST(ForgottenDisks, OneThatIsBackIsAcceptedAfterARestartWithoutABlankDiskBesideIt)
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

// 'c' was absent at one start, and 'b' at the next, where the mirror gave 'c' a new record.
TEST(ForgottenDisks, OneThatAnotherVolumeHasTakenBackIsAcceptedWithoutABlankDiskBesideIt)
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

// Nobody saw the disk leave: it was absent at one start, and the others at the next.
TEST(ForgottenDisks, OneThatMissedWritesIsNamedBeforeTheHostAcceptsIt)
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

TEST(QueuedVolume, IsNotChangedButCanBeDeleted)
{
    travelling_disks disks;
    disks.start("ab");
    const filled_volume striped({.drives = {0, 1}});
    disks.stop();
    for (char name : {'a', 'b'}) {
        stored_record record(disks[name]);
        const size_t cfg = stored_record::cfg(0);
        std::copy_n(&record.data[cfg], stored_record::CFG_BYTES, &record.data[cfg + stored_record::CFG_BYTES]);
        record.set(stored_record::EXPANSION_COUNT, 1);
        record.set(cfg + offsetof(logical_data, drive_map), 0x0100, 2);
        record.seal();
        record.write_both_copies(disks[name]);
    }

    disks.start("ab");
    config_buffer buffer = host::sense_configuration(0);
    buffer.operating_system = 7;
    EXPECT_THROW(host::set_configuration(0, buffer), host::configuration_refused);
    EXPECT_TRUE(striped.is_whole(VOL_NEEDS_EXPAND));
    host::delete_volume(0);
    EXPECT_TRUE(host::list_volumes().empty());
}

}  // namespace
}  // namespace tarvo::test
