// A volume in the queue has two layouts, and a lost drive fails only one of them.
#include "host/repair.h"
#include "tests/support/moving_volume.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

// Leaves the machine off, with unit 0 partly in a layout that could do without disk 0, and partly in one that can't.
void cut_on_the_way_to_raid5(moving_rig &r)
{
    r.add_volume({.drives = {0, 1}});
    std::atomic<int> writes_left = 9;
    r.on_data_command([&](const machine::ata_command &command, unsigned) {
        const bool now = command.is_write() && --writes_left == 0;
        return now ? machine::fault{.only_blocks = 8, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut([] {
        host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2}});
        std::ignore = reaches_state(0, VOL_OK);
    }));
    r.on_data_command({});
}

// Unit 0 waits behind unit 1, whose move waits for a disk until unit 1 is deleted.
void queue_behind_another_move(moving_rig &r, const host::volume_change &change)
{
    r.add_volume({.drives = {0, 1}, .blocks = 4096});
    host::create_volume({.drives = {3}});
    EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(16384, 1))));
    r.disk(4).answer_late(2000 * NS_PER_MS);
    host::change_volume(1, {.drives = drives{3, 4}});
    host::change_volume(0, change);
    ASSERT_TRUE(eventually([] { return host::find_volume(1)->expand_percent.value_or(0) > 0; }));
    r.cut_power();
    r.pull(4);
    r.boot();
    ASSERT_EQ(host::find_volume(0)->state, VOL_NEEDS_EXPAND);
}

bool is_served(u64 block)
{
    host::command read{.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, .in_bytes = machine::SECTOR_BYTES};
    store_be32(&read.cdb[2], u32(block));
    return ok(host::scsi(0, read)) || ok(host::scsi(0, read));  // the first may meet a unit attention
}

TEST(OneLayoutFailed, AMoveWaitsForADiskThatOnlyTheOldLayoutNeeds)
{
    for (const bool blank_in_its_bay : {false, true}) {
        SCOPED_TRACE(blank_in_its_bay ? "a blank disk" : "an empty bay");
        moving_rig r(1, 4);
        cut_on_the_way_to_raid5(r);
        r.pull(0);
        if (blank_in_its_bay)
            r.plug(0, r.new_disk());
        r.boot();
        msleep(60'000);
        EXPECT_FALSE(is_served(0));
        EXPECT_FALSE(is_served(2 * moving_rig::DATA_BLOCKS - 1));

        r.cut_power();
        if (blank_in_its_bay)
            r.pull(0);
        r.plug(0, r.disk(0));
        r.boot();
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        r.check_every_block();
    }
}

TEST(OneLayoutFailed, AMoveThatWaitsForItsDisksLetsOtherVolumesRebuild)
{
    moving_rig r;
    cut_on_the_way_to_raid5(r);
    r.pull(0);
    r.boot();
    const filled_volume mirror({.level = raid1, .drives = {3, 4}, .blocks = 4096});
    r.pull(4);
    ASSERT_TRUE(reaches_state(1, VOL_DEGRADED));
    r.plug(4, r.new_disk());
    ASSERT_TRUE(reaches_state(1, VOL_OK));
    host::fail_drive(3);
    EXPECT_TRUE(mirror.is_whole(VOL_DEGRADED));

    r.cut_power();
    r.plug(0, r.disk(0));
    r.boot();
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    r.check_every_block();
}

TEST(OneLayoutFailed, ABlankDiskInTheOldLayoutIsServedOnlyOnceAccepted)
{
    for (const bool accepted_in_the_queue : {false, true}) {
        SCOPED_TRACE(accepted_in_the_queue ? "accepted in the queue" : "accepted after its turn");
        moving_rig r;
        queue_behind_another_move(r, {.level = raid5, .drives = drives{0, 1, 2}, .blocks = 4096});
        r.pull(0);
        ASSERT_TRUE(eventually([] { return !is_served(0); }));
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
        r.plug(0, r.new_disk());
        msleep(120'000);

        // Any other drive's loss has the volume's state worked out again.
        host::fail_drive(2);
        EXPECT_FALSE(is_served(0));
        if (!accepted_in_the_queue) {
            host::delete_volume(1);
            msleep(10'000);
            EXPECT_FALSE(is_served(0));
            r.reload();
            EXPECT_FALSE(is_served(0));
        }

        EXPECT_NO_THROW(host::accept_media(0));
        EXPECT_TRUE(is_served(0));
        if (accepted_in_the_queue)
            host::delete_volume(1);

        // Accepted in time, it is moved without drive 2. Otherwise it has gone back to RAID 0.
        EXPECT_TRUE(reaches_state(0, accepted_in_the_queue ? VOL_DEGRADED : VOL_OK));
        EXPECT_TRUE(is_served(0));
    }
}

// Another volume's move to that disk has begun, so this one waits when the power goes. The disk stays away.
void cut_while_waiting_for_slow_disk_5(moving_rig &r, const host::volume_change &change)
{
    host::create_volume({.drives = {4}});
    EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(16384, 1))));
    r.disk(5).answer_late(2000 * NS_PER_MS);
    host::change_volume(1, {.drives = drives{4, 5}});
    host::change_volume(0, change);
    ASSERT_TRUE(eventually([] { return host::find_volume(1)->expand_percent.value_or(0) > 0; }));
    r.cut_power();
    r.pull(5);
}

// Disk 0 is in both layouts. The mirror goes on without it, and in the next start its partner is missing too. To accept
// the volume then would be to believe disk 0, which has old data.
TEST(OneLayoutFailed, AMirrorInTheQueueIsServedAgainOnceItsDisksAreBack)
{
    moving_rig r(1, 7);
    r.add_volume({.level = raid1, .drives = {0, 1, 2, 3}, .blocks = 4096});
    cut_while_waiting_for_slow_disk_5(r, {.level = raid0, .drives = drives{0, 6}, .blocks = 4096});
    r.pull(0);
    r.boot();
    EXPECT_TRUE(is_served(0));
    r.ledgers().front().write(0, 100);

    r.cut_power();
    r.pull(2);
    r.boot();
    EXPECT_FALSE(is_served(0));

    r.cut_power();
    for (unsigned bay : {0, 2, 5})
        r.plug(bay, r.disk(bay));
    r.disk(5).answer_late(0);
    r.boot();
    EXPECT_TRUE(is_served(0)) << host::find_volume(0)->state_name();
    r.check_every_block();
    for (unsigned unit : {1, 0})
        EXPECT_TRUE(reaches_state(unit, VOL_OK)) << host::find_volume(unit)->state_name();
    r.check_every_block();
}

// Disk 2 is only in the new layout, and disk 0 only in the old one.
TEST(OneLayoutFailed, ABlankDiskInTheOldLayoutIsNotServedAfterOneOfTheNewLayoutHasComeBack)
{
    moving_rig r(1, 7);
    r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 4096});
    cut_while_waiting_for_slow_disk_5(r, {.level = raid0, .drives = drives{2, 3}, .blocks = 4096});
    r.pull(2);
    r.boot();
    r.check_every_block();

    r.cut_power();
    r.plug(2, r.disk(2));
    r.boot();
    r.check_every_block();

    r.cut_power();
    r.pull(0);
    r.plug(0, r.new_disk());
    r.boot();
    r.check_every_block();
    host::fail_drive(1);
    if (is_served(0))
        r.check_every_block();
}

// That has been rebuilt for a mirror.
TEST(OneLayoutFailed, ADiskOfTheOldLayoutInAnotherBayIsNotGivenUpForTheOneInItsOwn)
{
    for (const bool knows_of_the_move : {true, false}) {
        SCOPED_TRACE(knows_of_the_move);
        moving_rig r(1, 5);
        r.add_volume({.drives = {0}, .blocks = 4096});
        host::create_volume({.level = raid1, .drives = {0, 1}, .blocks = 1024});
        r.disk(0).on_command([&](const machine::ata_command &command) {
            const bool now = !knows_of_the_move && command.is_write() && command.blocks() >= stored_record::BLOCKS;
            return now ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
        });
        ASSERT_TRUE(r.run_until_power_cut([&r] {
            host::change_volume(0, {.level = raid1, .drives = drives{2, 3}, .blocks = 4096});
            r.cut_power();
        }));
        r.disk(0).on_command({});
        r.pull(0);
        r.plug(0, r.new_disk());
        r.boot();
        ASSERT_TRUE(reaches_state(1, VOL_OK));

        r.cut_power();
        r.pull(4);
        r.plug(4, r.disk(0));
        r.boot();
        EXPECT_FALSE(is_served(0));
        EXPECT_THROW(host::accept_media(0), host::management_error);

        r.cut_power();
        r.pull(4);
        r.pull(0);
        r.plug(0, r.disk(0));
        r.boot();
        host::accept_media(0);
        r.check_every_block();
    }
}

// Leaves unit 0 on its way onto disk 2. The other volume has disk 3.
filled_volume begin_slow_move(moving_rig &r)
{
    r.add_volume({.drives = {0, 1}, .blocks = 8192});
    const filled_volume other({.drives = {3}, .blocks = 2048});
    r.slow_disks_down(50 * NS_PER_MS);
    host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 8192});
    EXPECT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));
    return other;
}

// They come back with a record from the middle of the move.
TEST(OneLayoutFailed, DisksThatWereLostInAMoveKeepNoOtherVolumeFromServing)
{
    for (const std::vector<unsigned> &lost : {drives{0}, {2}, {0, 1, 2}}) {
        SCOPED_TRACE(testing::PrintToString(lost));
        moving_rig r(1, 4);
        const filled_volume other = begin_slow_move(r);
        for (const unsigned bay : lost) {
            r.pull(bay);
            ASSERT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
        }
        ASSERT_TRUE(reaches_state(0, VOL_FAILED));
        r.unload();
        for (const unsigned bay : lost)
            r.plug(bay, r.disk(bay));
        r.load();
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
        EXPECT_TRUE(other.is_whole());
    }
}

// The disk has taken a record that tells of a write, and leaves before the others have it.
TEST(OneLayoutFailed, ADiskThatIsLostBeforeAMoveWritesAgainKeepsNoOtherVolumeFromServing)
{
    for (int copies = 1; copies <= 4; copies++) {
        SCOPED_TRACE(copies);
        moving_rig r(1, 4);
        const filled_volume other = begin_slow_move(r);

        r.unload();
        std::atomic<int> copies_left = copies;
        for (const unsigned bay : {0, 1, 2, 3})
            r.disk(bay).on_command([&, bay](const machine::ata_command &command) {
                if (!command.is_write() || command.lba < r.DATA_BLOCKS || command.blocks() < stored_record::BLOCKS)
                    return machine::fault{};
                if (bay != 1)
                    return machine::fault{.delay_ns = 200 * NS_PER_MS};
                return --copies_left == 0 ? machine::fault{.after = [&] { r.pull(1); }} : machine::fault{};
            });
        r.load();
        ASSERT_TRUE(reaches_state(0, VOL_FAILED));
        r.plug(1, r.disk(1));
        ASSERT_TRUE(eventually([] { return host::identify_drive(1).has_value(); }));
        host::create_volume({.drives = {3}});
        r.reload();
        EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
        EXPECT_TRUE(other.is_whole());
    }
}

TEST(OneLayoutFailed, AskingAgainWithAnotherDriveDoesNotEmptyTheVolume)
{
    moving_rig r;
    queue_behind_another_move(r, {.drives = drives{0, 1, 2}, .blocks = 4096});
    host::fail_drive(2);
    EXPECT_EQ(host::find_volume(0)->state, VOL_NEEDS_EXPAND);

    host::volume_request again{.drives = {0, 1, 5}, .blocks = 4096, .offset = 0};
    again.unit = 0;
    EXPECT_THROW(host::create_volume(again), host::configuration_refused);
    host::delete_volume(1);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    r.check_every_block();
}

}  // namespace
}  // namespace tarvo::test
