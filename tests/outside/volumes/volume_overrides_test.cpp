// The host overrules the controller: it splits and joins mirrors, renumbers volumes, fails drives and forces volumes
// back into service.
#include "firmware/records/volumes/ris.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

bytes identifier_of(unsigned unit)
{
    const identify_unit_reply reply = host::identify_unit(unit);
    return {std::begin(reply.inquiry_vpd_page_83_id), std::end(reply.inquiry_vpd_page_83_id)};
}

// As another controller may have left it.
void set_in_layout_of_unit_0(rig &r, unsigned disks, size_t offset, u8 value)
{
    r.unload();
    for (unsigned disk = 0; disk < disks; disk++) {
        stored_record record(r.disk(disk));
        record.set(stored_record::cfg(0) + offset, value);
        record.seal();
        record.write_both_copies(r.disk(disk));
    }
    r.load();
}

void start_slow_rebuild_of_drive_1(rig &r)
{
    r.unload();
    r.pull(1);
    machine::disk &replacement = r.new_disk();
    replacement.answer_late(400'000'000);
    r.plug(1, replacement);
    r.load();
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->rebuild_percent.value_or(0) > 0; }));
}

TEST(SplitMirror, BothHalvesHoldTheDataAndAJoinOverwritesTheOther)
{
    const struct {
        host::raid_level level;
        drives members;
        fault_tolerance_code whole, half;
        u32 kept;
        drives parted;
    } cases[] = {
        {raid1, {0, 1, 2, 3}, FT_RAID1, FT_RAID0, 0b0110, {0, 3}},
        {raid1_triple, {0, 1, 2, 3, 4, 5}, FT_NWAY_MIRROR, FT_RAID1, 0b110110, {0, 3}},
    };
    for (const auto &mirror : cases) {
        rig r({.disks = 6, .data_blocks = 4096});
        filled_volume kept({.level = mirror.level, .drives = mirror.members});
        filled_volume parted = kept;
        parted.unit = 4;

        ASSERT_TRUE(ok(change_mirror(0, 4, SPLIT_MIRROR, mirror.half, mirror.kept)));
        EXPECT_EQ(host::find_volume(4)->members, mirror.parted);
        EXPECT_NE(identifier_of(0), identifier_of(4));
        EXPECT_TRUE(parted.is_whole());
        parted.refill(2);
        r.reload();
        EXPECT_TRUE(kept.is_whole());
        EXPECT_TRUE(parted.is_whole());

        ASSERT_TRUE(ok(change_mirror(0, 4, JOIN_MIRROR, mirror.whole, (1u << mirror.members.size()) - 1)));
        EXPECT_FALSE(host::find_volume(4));
        EXPECT_TRUE(volume_holds(0, 0, kept.data));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        r.reload();

        // Only the drives that came back are left to answer.
        for (unsigned drive : mirror.members)
            if (mirror.kept >> drive & 1)
                host::fail_drive(drive);
        EXPECT_TRUE(kept.is_whole(VOL_DEGRADED));
    }
}

TEST(SplitMirror, ABackupCanTakeThePlaceAndIdentityOfTheOriginal)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume backup({.level = raid1, .drives = {0, 1}});
    const bytes identifier = identifier_of(0);
    ASSERT_TRUE(ok(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 0b01)));
    filled_volume(backup).refill(2);

    ASSERT_TRUE(ok(change_mirror(1, 0, JOIN_MIRROR | JOIN_TAKES_IDENTITY | JOIN_TAKES_NUMBER, FT_RAID1, 0b11)));
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    r.reload();
    EXPECT_EQ(host::list_volumes().size(), 1u);
    EXPECT_EQ(identifier_of(0), identifier);
    EXPECT_TRUE(backup.is_whole());
    EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 384), backup.data));
}

TEST(SplitMirror, ADriveThatWasBeingRebuiltNeverPassesForACopy)
{
    for (unsigned kept : {0, 1}) {
        rig r({.disks = 2, .data_blocks = 16384});
        filled_volume good({.level = raid1, .drives = {0, 1}, .blocks = 16384});
        start_slow_rebuild_of_drive_1(r);

        ASSERT_TRUE(ok(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 1 << kept)));
        r.disk(2).answer_late(0);
        good.unit = kept;
        for (int start = 0; start < 2; start++) {
            EXPECT_TRUE(good.is_whole());
            EXPECT_EQ(host::find_volume(1 - kept)->state, VOL_FAILED);
            r.reload();
        }
    }
}

TEST(SplitMirror, AFailedVolumeHasNoGoodHalves)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    for (unsigned bay : {0, 1}) {
        r.pull(bay);
        ASSERT_TRUE(reaches_state(0, bay == 0 ? VOL_DEGRADED : VOL_FAILED));
    }
    for (unsigned bay : {0, 1})
        r.plug(bay, r.new_disk());
    msleep(60000);
    ASSERT_EQ(host::find_volume(0)->state, VOL_FAILED);

    EXPECT_FALSE(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 0b01));
    EXPECT_EQ(host::list_volumes().size(), 1u);
    EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
}

TEST(SplitMirror, AVolumeThatFailsWhileTheCommandWaitsHasNone)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}});
    for (unsigned bay : {0, 1})
        r.disk(bay).answer_late(5 * NS_PER_SECOND);
    const thread writer("writer", [] { std::ignore = host::write_blocks(0, 0, random_blocks(1, 1)); });
    const thread puller("puller", [&] {
        msleep(1000);
        r.pull(0);
        r.pull(1);
    });
    msleep(500);

    EXPECT_FALSE(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 0b01));
    EXPECT_EQ(host::list_volumes().size(), 1u);
}

TEST(SplitMirror, NoPartOfTheDataIsLeftBehind)
{
    rig r({.disks = 8, .data_blocks = 1024});
    const filled_volume halves({.level = raid1, .drives = {0, 1, 2, 3}});
    const filled_volume spared({.level = raid1, .drives = {4, 5}, .spares = {6}}), other({.drives = {7}});
    host::fail_drive(4);
    ASSERT_TRUE(eventually([&] { return !host::find_volume(spared.unit)->active_spares.empty(); }));
    ASSERT_TRUE(reaches_state(spared.unit, VOL_OK));
    for (unsigned drive : {0, 3, 5})
        host::fail_drive(drive);

    EXPECT_FALSE(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0b0011)) << "each half has one of the two drives left";
    EXPECT_FALSE(change_mirror(1, 2, JOIN_MIRROR, FT_NWAY_MIRROR, 0b10110000, 0)) << "only the spare has the data";
    EXPECT_TRUE(halves.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(spared.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(other.is_whole());

    EXPECT_TRUE(ok(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0b0110)));
    EXPECT_TRUE(ok(change_mirror(1, 2, JOIN_MIRROR, FT_NWAY_MIRROR, 0b10110000)));
    EXPECT_TRUE(halves.is_whole());
    EXPECT_TRUE(volume_holds(spared.unit, 0, spared.data));
}

TEST(SplitMirror, WhatWouldMixUpTheDataIsRefused)
{
    rig r({.disks = 7, .data_blocks = 1024});
    const filled_volume mirror({.level = raid1, .drives = {0, 1, 2, 3}});
    const filled_volume one({.drives = {4}});
    const filled_volume shorter({.drives = {5}, .blocks = 256});

    EXPECT_FALSE(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0b0101)) << "both copies of one position";
    EXPECT_FALSE(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0b1000001)) << "a drive from outside";
    EXPECT_FALSE(change_mirror(0, 5, SPLIT_MIRROR, FT_RAID0, 0)) << "no drives";
    EXPECT_FALSE(change_mirror(0, 1, SPLIT_MIRROR, FT_RAID0, 0b0011)) << "a unit that is in use";
    EXPECT_FALSE(change_mirror(0, 10, SPLIT_MIRROR, FT_RAID0, 0b0011)) << "a unit that the load would refuse";
    EXPECT_FALSE(change_mirror(0, 5, SPLIT_MIRROR | JOIN_MIRROR, FT_RAID0, 0b0011));
    EXPECT_FALSE(change_mirror(1, 2, JOIN_MIRROR, FT_RAID1, 0b110000)) << "another size";

    r.reload();
    EXPECT_EQ(host::list_volumes().size(), 3u);
    for (const filled_volume *volume : {&mirror, &one, &shorter})
        EXPECT_TRUE(volume->is_whole());
}

TEST(Renumbering, VolumesMoveWithTheirLabelsOrNotAtAll)
{
    rig r({.disks = 2, .data_blocks = 2048});
    filled_volume a({.drives = {0}}), b({.drives = {1}}), c({.level = raid1, .drives = {0, 1}});
    ASSERT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{42, "mail"}), {.unit = 2})));

    EXPECT_FALSE(renumber({{0, 1}})) << "a unit twice";
    EXPECT_FALSE(renumber({{0, 10}, {10, 0}})) << "a number that the load would refuse";
    ASSERT_TRUE(ok(renumber({{0, 1}, {1, 2}, {2, 9}, {9, 0}})));
    a.unit = 9, b.unit = 0, c.unit = 1;

    // The longer list holds over the short one.
    struct {
        reorder_units_request head{.offset_to_list = sizeof head, .list_entries = 2};
        le16 list[2] = {1, 0};
    } extended;
    ASSERT_TRUE(ok(host::bmic_write(BMIC_REORDER_UNITS, bytes_of(extended))));
    std::swap(b.unit, c.unit);

    r.reload();
    for (const filled_volume *volume : {&a, &b, &c})
        EXPECT_TRUE(volume->is_whole());
    EXPECT_STREQ(host::identify_unit(c.unit).volume_label, "mail");
    EXPECT_EQ(host::identify_unit(c.unit).volume_identifier, 42u);
}

TEST(Renumbering, ARunningRebuildGoesOnWithItsVolume)
{
    rig r({.disks = 2, .data_blocks = 32768});
    filled_volume first({.level = raid1, .drives = {0, 1}, .blocks = 16384}),
        second({.level = raid1, .drives = {0, 1}, .blocks = 16384});
    start_slow_rebuild_of_drive_1(r);

    ASSERT_TRUE(ok(renumber({{0, 1}, {1, 0}})));
    EXPECT_EQ(host::find_volume(1)->state, VOL_REBUILDING);
    std::swap(first.unit, second.unit);
    r.disk(2).answer_late(0);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    ASSERT_TRUE(reaches_state(1, VOL_OK));

    host::fail_drive(0);
    EXPECT_TRUE(first.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(second.is_whole(VOL_DEGRADED));
}

TEST(Renumbering, AnEraseStaysWithItsVolumeAndIsNotHandedToASplitCopy)
{
    rig r({.disks = 2, .data_blocks = 2048});
    const filled_volume mirror({.level = raid1, .drives = {0, 1}}), other({.drives = {0}});
    constexpr u8 RUNNING = 2;
    set_in_layout_of_unit_0(r, 2, offsetof(logical_data, erase), RUNNING);

    const auto being_erased = [](unsigned unit) {
        return host::sense_unit_status(unit).unit_flags.has(UNIT_ERASE_PENDING);
    };
    EXPECT_TRUE(being_erased(0) && !being_erased(1));
    ASSERT_TRUE(ok(renumber({{0, 1}, {1, 0}})));
    EXPECT_TRUE(being_erased(1) && !being_erased(0));
    ASSERT_TRUE(ok(change_mirror(1, 2, SPLIT_MIRROR, FT_RAID0, 0b01)));
    EXPECT_TRUE(being_erased(1) && !being_erased(2));
    r.reload();
    EXPECT_TRUE(being_erased(1) && !being_erased(0) && !being_erased(2));
}

TEST(RapidParityInitialisation, ThatNothingHereCanFinishIsEndedByTheHost)
{
    constexpr size_t FLAGS = offsetof(logical_data, surface) + offsetof(surface_state, flags);
    for (const auto &[offset, value] : {std::pair<size_t, u8>{FLAGS, SURFACE_RPI_REQUESTED.bits},
                                        {offsetof(logical_data, volume_state), code_of(VOL_RPI_ONGOING)},
                                        {offsetof(logical_data, volume_state), code_of(VOL_RPI_PENDING)}}) {
        rig r({.disks = 3, .data_blocks = 1024});
        const filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
        set_in_layout_of_unit_0(r, 3, offset, value);

        for (int start = 0; start < 2; start++) {
            EXPECT_TRUE(ok(host::bmic_write(BMIC_BYPASS_UNIT_STATE, {})));
            EXPECT_TRUE(ok(host::rescan()));
            EXPECT_TRUE(parity.is_whole());
            r.reload();
        }
    }
}

TEST(FailedVolume, StaysFailedWithItsDriveBackUntilTheHostForcesIt)
{
    for (u8 command : {BMIC_ACCEPT_MEDIA, BMIC_BYPASS_UNIT_STATE}) {
        rig r({.disks = 2, .data_blocks = 1024});
        const filled_volume striped({.drives = {0, 1}});
        EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {})) << "nothing was exchanged";

        host::fail_drive(1);
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
        EXPECT_EQ(host::find_volume(0)->failed_drives, drives{1});
        std::ignore = host::bmic_write(command, {});
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED) << "the drive is still out";

        for (int start = 0; start < 2; start++) {
            r.reload();
            EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
            EXPECT_TRUE(host::sense_unit_status(0).media_exchanged);
        }

        EXPECT_TRUE(ok(host::bmic_write(command, {})));
        EXPECT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(striped.is_whole());
        r.reload();
        EXPECT_TRUE(striped.is_whole());
    }
}

}  // namespace
}  // namespace tarvo::test
