// Drives leave and arrive while a volume waits for its move, and so has two layouts.
#include "firmware/records/volumes/ris.h"
#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/moving_volume.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

// A new disk is taken in ten seconds after it has been seen.
constexpr unsigned HOT_PLUG_MS = 11'000;

// Unit 1 is a mirror in bays 5 and 6, whose slow rebuild keeps every move waiting.
class waiting_rig : public moving_rig {
public:
    waiting_rig(const host::volume_request &before, const host::volume_change &change) : moving_rig(1, 7)
    {
        add_volume(before);
        host::create_volume({.level = raid1, .drives = {5, 6}});
        EXPECT_TRUE(ok(host::write_blocks(1, 0, random_blocks(DATA_BLOCKS, 1))));

        machine::disk &slow = new_disk();
        slow.on_command([this](const machine::ata_command &command) {
            const bool late = holding_ && command.is_write() && command.lba < DATA_BLOCKS;
            return late ? machine::fault{.delay_ns = 3000 * NS_PER_MS} : machine::fault{};
        });
        take_out(6);
        plug(6, slow);
        EXPECT_TRUE(reaches_state(1, VOL_REBUILDING));
        host::change_volume(0, change);
    }

    void take_out(unsigned bay)
    {
        pull(bay);
        EXPECT_TRUE(eventually([&] { return !host::identify_drive(bay); }));
    }

    void replace(unsigned bay, machine::disk &disk)
    {
        take_out(bay);
        plug(bay, disk);
        msleep(HOT_PLUG_MS);
    }

    void let_the_move_go()
    {
        EXPECT_EQ(host::find_volume(1)->state, VOL_REBUILDING) << "the move has not waited";
        holding_ = false;
    }

private:
    std::atomic<bool> holding_{true};
};

TEST(WaitingVolume, ARebuildOfItsOldLayoutDoesNotInitialiseTheNewParity)
{
    waiting_rig r({.level = raid1, .drives = {0, 1}, .strip_blocks = 16, .blocks = 2048, .alter = never_scan},
                  {.level = raid5, .drives = drives{0, 1, 2, 3, 4}, .blocks = 16384});
    r.disk(3).poke(0, random_blocks(4096, 9));
    r.replace(1, r.new_disk());
    r.let_the_move_go();
    ASSERT_TRUE(reaches_state(0, VOL_OK));

    const auto blocks = {8192, 8192 + 17, 8192 + 34, 8192 + 51};  // one in each strip of a row
    for (u64 block : blocks)
        EXPECT_TRUE(ok(host::write_blocks(0, block, random_blocks(1, block))));
    EXPECT_TRUE(ok(host::flush_volume(0)));
    host::fail_drive(2);
    for (u64 block : blocks)
        EXPECT_TRUE(volume_holds(0, block, random_blocks(1, block)));
    r.check_every_block();
}

TEST(WaitingVolume, AGuestInTheBayOfALeavingMemberKeepsItsData)
{
    machine::disk guest(machine::disk_image::in_memory(moving_rig::DATA_BLOCKS + RESERVED_BLOCKS, "GUEST"));
    {
        rig home({.disks = 0, .seed = 77, .load = false});
        home.plug(0, guest);
        home.load();
        const filled_volume theirs({.drives = {0}});
    }
    const bytes data = guest.peek(0, 384);

    waiting_rig r({.level = raid1, .drives = {0, 1}, .blocks = 2048}, {.drives = drives{0, 2}, .blocks = 2048});
    r.cut_power();
    r.pull(1);
    r.plug(1, guest);
    r.boot();
    r.ledgers().front().write(0, 384);
    r.let_the_move_go();
    r.finish_moves();
    r.check_every_block();
    EXPECT_TRUE(same_blocks(guest.peek(0, 384), data));
}

TEST(WaitingVolume, AReplacementMustHoldTheOldLayoutToo)
{
    for (const unsigned bay : {0, 1}) {
        SCOPED_TRACE(bay == 0 ? "a member that stays" : "a member that leaves");
        waiting_rig r({.level = raid1, .drives = {0, 1}},
                      {.level = raid5, .drives = drives{0, 2, 3}, .blocks = moving_rig::DATA_BLOCKS});
        machine::disk &small = r.new_disk(12288);
        r.replace(bay, small);
        r.let_the_move_go();
        r.finish_moves();
        r.check_every_block();
        EXPECT_TRUE(same_blocks(small.peek(0, 16), bytes(16 * machine::SECTOR_BYTES)));
    }
}

TEST(WaitingVolume, AStartWithOnlyADiskThatLeftItKeepsTheProgressOfTheLaterMove)
{
    waiting_rig r({.level = raid5, .drives = {0, 1, 2}, .blocks = 16384},
                  {.level = raid5, .drives = drives{0, 2, 3}, .blocks = 16384});
    r.take_out(1);
    r.disk(3).answer_late(200 * NS_PER_MS);
    r.let_the_move_go();
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));
    r.cut_power();

    const drives others = {0, 2, 3, 5};
    for (unsigned bay : others)
        r.pull(bay);
    r.pull(6);
    r.plug(1, r.disk(1));
    r.boot();
    msleep(10'000);
    r.cut_power();

    r.pull(1);
    for (unsigned bay : others)
        r.plug(bay, r.disk(bay));
    r.boot();
    ASSERT_NE(host::find_volume(0)->state, VOL_FAILED);
    r.finish_moves();
    r.check_every_block();
}

// The volume runs in its old layout although the new one has lost a drive. Its restored writes are on their way to the
// disks when the power fails again.
TEST(WaitingVolume, KeepsItsPostedWritesWhileItsNewLayoutLacksADrive)
{
    waiting_rig r({.level = raid1, .drives = {0, 1}, .blocks = 2048},
                  {.level = raid0, .drives = drives{0, 2}, .blocks = 2048});
    r.cut_power();
    r.boot();
    r.ledgers().front().write(0, 384);
    r.cut_power();

    r.pull(2);
    r.restart(false);
    r.on_data_command([&r](const machine::ata_command &command, unsigned bay) {
        const bool now = command.is_write() && bay < 2;
        return now ? machine::fault{.only_blocks = 0, .after = [&r] { r.cut_power(); }} : machine::fault{};
    });
    ASSERT_TRUE(r.run_until_power_cut([&r] { r.load(), msleep(5000); }));
    r.on_data_command({});

    r.plug(2, r.disk(2));
    r.boot();
    r.check_every_block();
}

TEST(WaitingVolume, CanBeAcceptedWithTheDiskWhoseLossHasCalledItsMoveOff)
{
    waiting_rig r({.level = raid1, .drives = {0, 1}, .blocks = 2048}, {.drives = drives{0, 2}, .blocks = 2048});
    r.take_out(1);
    r.cut_power();
    r.boot();
    r.ledgers().front().write(0, 384);
    host::flush_cache();
    r.take_out(0);
    r.let_the_move_go();
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->members == drives{0, 1}; }));
    r.unload();

    r.plug(0, r.disk(0));
    r.boot();
    host::accept_media(0);
    EXPECT_TRUE(reaches_state(0, VOL_DEGRADED));
    r.check_every_block();
}

TEST(WaitingVolume, ThatFailsKeepsItsPostedWritesAndCostsTheOthersNoCache)
{
    waiting_rig r({.level = raid1, .drives = {0, 1}, .blocks = 2048}, {.drives = drives{0, 2}, .blocks = 2048});
    host::set_cache(HOLDING_DIRTY_LINES);
    r.ledgers().front().write(0, 384);
    r.pull(0);
    r.pull(1);
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->state == VOL_FAILED; }));
    r.let_the_move_go();
    ASSERT_TRUE(reaches_state(1, VOL_OK));
    msleep(60'000);
    EXPECT_TRUE(host::is_on(host::sense_cache()));

    r.plug(0, r.disk(0));
    r.plug(1, r.disk(1));
    msleep(HOT_PLUG_MS);
    host::accept_media(0);
    r.finish_moves();
    r.check_every_block();
}

// Unit 0 is moved while the disks of unit 1 are away, and these then go on alone, with a record in which it is queued.
TEST(WaitingVolume, DoesNotKeepAnotherVolumeFromComingBack)
{
    moving_rig r(1, 5);
    r.add_volume({.drives = {0, 1}, .blocks = 4096});
    volume_ledger &mirror = r.add_volume({.level = raid1, .drives = {3, 4}, .blocks = 4096});
    ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
    host::change_volume(0, {.drives = drives{0, 1, 2}, .blocks = 4096});
    const auto boot_with = [&](const drives &bays) {
        r.cut_power();
        for (unsigned bay = 0; bay < 5; bay++)
            if (r.server().device(bay))
                r.pull(bay);
        for (unsigned bay : bays)
            r.plug(bay, r.disk(bay));
        r.boot();
    };

    boot_with({0, 1, 2});
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    boot_with({3, 4});
    r.pull(4);
    ASSERT_TRUE(reaches_state(1, VOL_DEGRADED));
    mirror.write(0, 100);
    r.unload();

    boot_with({0, 1, 2, 3, 4});
    EXPECT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(reaches_state(1, VOL_OK));
    r.check_every_block();
}

// The disk leaves so late that only the move's own first saves tell its record from the others'.
TEST(WaitingVolume, AStartWithOnlyADiskThatLeftItLastKeepsTheFirstCheckpoint)
{
    for (const int commands : {1, 4}) {
        moving_rig r(1, 4);
        r.add_volume({.level = raid5, .drives = {0, 1, 2}, .blocks = 16384});
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        host::change_volume(0, {.level = raid5, .drives = drives{0, 2, 3}, .blocks = 16384});
        r.pull(1);
        ASSERT_TRUE(eventually([] { return !host::identify_drive(1); }));

        std::atomic<int> left = commands;
        r.on_data_command([&](const machine::ata_command &, unsigned) {
            return --left == 0 ? machine::fault{.after = [&r] { r.cut_power(); }} : machine::fault{};
        });
        ASSERT_TRUE(r.run_until_power_cut([] {
            std::ignore = host::bmic_write(BMIC_BKGND_ENABLE, {});
            std::ignore = reaches_state(0, VOL_DEGRADED);
        }));
        r.on_data_command({});

        for (unsigned bay : {0, 2, 3})
            r.pull(bay);
        r.plug(1, r.disk(1));
        r.boot();
        msleep(10'000);
        r.cut_power();
        r.pull(1);
        for (unsigned bay : {0, 2, 3})
            r.plug(bay, r.disk(bay));
        r.boot();
        ASSERT_NE(host::find_volume(0)->state, VOL_FAILED);
        r.finish_moves();
        r.check_every_block();
    }
}

TEST(WaitingVolume, IsNotChangedButCanBeDeleted)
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
