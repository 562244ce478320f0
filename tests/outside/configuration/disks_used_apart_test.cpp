// Disks of one volume have gone on without each other.
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "host/repair.h"
#include "tests/support/disk_mishaps.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;

TEST(DisksUsedApart, HalvesThatEachWentOnAloneAreRefusedUntilOneIsTakenOut)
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
TEST(DisksUsedApart, MembersThatComeBackTogetherAreNotTakenForOnesThatWentOnAlone)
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
TEST(DisksUsedApart, ADiskHasGoneOnApartIfTheHostHasAcceptedDataThatLacksItsOwn)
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
TEST(DisksUsedApart, ADiskHasGoneOnApartIfItWasWrittenAfterTheOthersWereCopied)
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

TEST(DisksUsedApart, HalvesThatWereStartedAloneButNotWrittenAreOneMirrorAgain)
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
TEST(DisksUsedApart, AHalfThatWasStartedAloneButNotWrittenCanBeAcceptedWithoutTheOther)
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

// 'b' has the latest data, and somebody has noticed that 'a' runs alone.
TEST(DisksUsedApart, AMirrorsHalfThatTakesTheOthersPlaceIsNotOverwritten)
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
TEST(DisksUsedApart, AThirdThatWasStartedAloneButNotWrittenIsStillLaterThanAnOldOne)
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

TEST(DisksUsedApart, ThirdsThatWentOnApartAreRefusedAlsoWithoutOneOfThem)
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

TEST(DisksUsedApart, AMirrorsHalvesThatEachWentOnWithASpareAreRefused)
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

TEST(DisksUsedApart, WhoeverOverrulesADisputeIsNotServedFromBlankDisks)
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

}  // namespace
}  // namespace tarvo::test
