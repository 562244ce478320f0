// Volumes are given other drives, levels and strips while the host uses them.
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/records/volumes/controller_flags.h"
#include "firmware/records/volumes/ris.h"
#include "host/cache.h"
#include "host/erase.h"
#include "host/repair.h"
#include "tests/support/moving_volume.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

u64 capacity_of(unsigned unit)
{
    const host::reply answer =
        host::scsi(unit, {.cdb = {SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, .in_bytes = 8});
    EXPECT_TRUE(ok(answer));
    return u64{answer.as<be32>()} + 1;
}

u8 expand_disable_code()
{
    return host::bmic_read(BMIC_ID_CTLR, sizeof(identify_controller_reply))
        .as<identify_controller_reply>()
        .expand_disable_code;
}

// change_volume() would turn some of these away before the controller saw them.
bool controller_refuses(const host::volume_request &request)
{
    try {
        host::create_volume(request);
        return false;
    } catch (const host::configuration_refused &) {
        return true;
    }
}

struct shape {
    host::raid_level level;
    drives members;
};

const shape SHAPES[] = {
    {raid0, {0, 1}}, {raid1, {0, 1}}, {raid1, {1, 0, 3, 2}}, {raid1_triple, {2, 1, 0}}, {raid5, {0, 1, 2, 3}},
};

using EachLevel = testing::TestWithParam<unsigned>;

// There and back, so that every pair is moved in both directions.
TEST_P(EachLevel, IsTransformedIntoEachOtherUnderLoad)
{
    const shape &home = SHAPES[GetParam()];
    for (u64 seed : seeds(1)) {
        moving_rig r(seed);
        r.add_volume({.level = home.level, .drives = home.members, .strip_blocks = 64, .blocks = 6001});
        ASSERT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{42, "mail"}))));
        const identify_unit_reply before = host::identify_unit(0);
        r.slow_disks_down(NS_PER_MS);

        for (unsigned other = GetParam(); other < std::size(SHAPES); other++) {
            shape away = SHAPES[other];
            if (other == GetParam())
                away.members.back() = 5;
            for (const shape *next : {&std::as_const(away), &home}) {
                SCOPED_TRACE(testing::Message()
                             << "to RAID " << level_name(next->level) << " on " << next->members.size());
                host::change_volume(0, {next->level, next->members, 64u << r.pick(3), {}, 6001});
                r.finish_moves();
                ASSERT_EQ(host::find_volume(0)->state, VOL_OK);
                EXPECT_EQ(host::find_volume(0)->members, next->members);
                r.check_every_block();
            }
        }

        const identify_unit_reply after = host::identify_unit(0);
        EXPECT_STREQ(after.volume_label, "mail");
        EXPECT_TRUE(std::ranges::equal(after.inquiry_vpd_page_83_id, before.inquiry_vpd_page_83_id));
        EXPECT_TRUE(stored_record(r.disk(5)).is_blank()) << "a drive that has left keeps no record";
        if (home.level != raid0) {
            host::fail_drive(home.members[r.pick(home.members.size())]);
            r.check_every_block();
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Expansion, EachLevel, testing::Range(0u, unsigned(std::size(SHAPES))));

TEST(Expansion, AVolumeShowsItsNewSizeAtTheEndWithTheLastBlocksCleared)
{
    moving_rig r;
    r.disk(2).poke(moving_rig::DATA_BLOCKS - 2048, random_blocks(2048, 9));
    r.add_volume({.level = raid1, .drives = {0, 1}});
    r.slow_disks_down(20 * NS_PER_MS);

    host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2}});
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->expand_percent.value_or(0) > 0; }));
    EXPECT_EQ(capacity_of(0), moving_rig::DATA_BLOCKS);
    EXPECT_EQ(host::find_volume(0)->blocks, moving_rig::DATA_BLOCKS);
    EXPECT_FALSE(host::write_blocks(0, moving_rig::DATA_BLOCKS, random_blocks(1, 1)));

    // VERIFY has the Parse task itself wait for the chunk.
    for (u8 page = 0; page < 0x40; page += 8)
        EXPECT_TRUE(ok(host::scsi(0, {.cdb = {SCSI_VERIFY_10, 0, 0, 0, page, 0, 0, 0x08, 0, 0}})));
    r.finish_moves();
    EXPECT_EQ(capacity_of(0), 2 * moving_rig::DATA_BLOCKS);
    EXPECT_TRUE(volume_holds(0, 2 * moving_rig::DATA_BLOCKS - 2048, bytes(2048 * machine::SECTOR_BYTES)));

    host::fail_drive(0);
    r.check_every_block();
}

TEST(Expansion, AWriteThatBeginsAtTheLastBlockOfTheMovingChunkIsKept)
{
    moving_rig r;
    volume_ledger &volume = r.add_volume({.level = raid1, .drives = {0, 1}});

    // A command that writes a chunk, or part of one, to its new place: mirrors have a block where the volume has it.
    std::atomic<u64> last_block = 0;
    r.on_data_command([&](const machine::ata_command &command, unsigned bay) {
        if (bay != 2 || !command.is_write() || command.blocks() == 1)
            return machine::fault{};
        last_block = command.lba + command.blocks() - 1;
        return machine::fault{.delay_ns = NS_PER_SECOND};
    });
    host::change_volume(0, {.drives = drives{2, 3}});
    for (int writes = 0; writes < 6; writes++) {
        ASSERT_TRUE(eventually([&] { return last_block != 0; }));
        volume.write(last_block.exchange(0), 1);
        EXPECT_TRUE(is_being_transformed(0)) << "the write has come too late";
    }
    r.finish_moves();
    r.check_every_block();
}

TEST(Expansion, ZonesThatWereNeverUsedAreNotMovedButAWriteIntoOneIsKept)
{
    for (u64 seed : seeds(3)) {
        moving_rig r(seed);
        volume_ledger &volume = r.add_volume({.drives = {0, 1}, .strip_blocks = 16}, 2048);
        std::atomic<u64> blocks_read{0};
        r.on_data_command([&](const machine::ata_command &command, unsigned) {
            blocks_read += command.is_read() ? command.blocks() : 0;
            return machine::fault{.delay_ns = NS_PER_MS};
        });

        host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2, 3}});
        for (u64 block : {4096 + r.pick(8192), 20000 + r.pick(8192)}) {
            sleep_ns(r.pick(15 * NS_PER_MS));
            volume.write(block, 40);
        }
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_LT(blocks_read, volume.volume.blocks * 3 / 4);
        host::fail_drive(r.pick(4));
        r.check_every_block();
    }
}

// A mirror's blocks lie the same whatever its strip. Its size decides what a zone is, and a rebuild leaves out those
// that have never been written.
TEST(Expansion, AMirrorThatGrowsWithAnotherStripMovesNothingAndKnowsWhatWasWritten)
{
    for (u64 seed : seeds(2)) {
        moving_rig r(seed);
        volume_ledger &volume = r.add_volume({.level = raid1, .drives = {0, 1}, .strip_blocks = 16, .blocks = 3000}, 0);
        volume.write(r.pick(2900), 40);
        host::change_volume(0, {.strip_blocks = 32});
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_EQ(host::find_volume(0)->strip_blocks, 32u);
        EXPECT_GT(std::popcount(host::sense_unit_status(0).no_write_yet_zones.get()), 4);

        r.pull(1);
        ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
        r.plug(1, r.new_disk());
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        r.pull(0);
        r.check_every_block();
    }
}

TEST(Expansion, GivesTheCacheBackWhileAnEraseOrAPauseMakesItWait)
{
    for (const bool by_pause : {false, true}) {
        moving_rig r;
        volume_ledger &volume = r.add_volume({.drives = {0, 1}, .blocks = 8192});
        host::set_cache({.more_cache_cfg_flags = 0x400});
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {})));
        host::change_volume(0, {.drives = drives{0, 1, 2}});
        volume.write(0, 8192);
        for (const unsigned bay : {0, 1})
            r.disk(bay).on_command([](const machine::ata_command &command) {
                return machine::fault{.delay_ns = command.is_write() && command.lba < 8192 ? 5 * NS_PER_SECOND : 0};
            });

        // The cache is emptied for the move.
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        ASSERT_TRUE(eventually([] { return !host::is_on(host::sense_cache()); }));
        ASSERT_TRUE(by_pause ? ok(host::bmic_write(BMIC_BKGND_DISABLE, {})) : ok(host::start_erase(5)));
        EXPECT_TRUE(eventually([] { return host::is_on(host::sense_cache()); }));
        EXPECT_EQ(host::find_volume(0)->state, VOL_NEEDS_EXPAND);

        for (const unsigned bay : {0, 1})
            r.disk(bay).on_command(nullptr);
        ASSERT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        r.finish_moves();
        r.check_every_block();
    }
}

TEST(Expansion, QueuedVolumesGoInTurnAndOneInTheirOldSpaceWaitsForIt)
{
    moving_rig r;
    r.add_volume({.drives = {0, 1}, .blocks = 16384});
    r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 4096});
    r.slow_disks_down(20 * NS_PER_MS);

    host::change_volume(0, {.drives = drives{0, 1, 2, 3}, .blocks = 16384});
    host::change_volume(1, {.level = raid5, .drives = drives{0, 1, 2, 3}, .blocks = 8192});
    EXPECT_EQ(host::find_volume(1)->state, VOL_NEEDS_EXPAND);
    const unsigned third = host::create_volume({.drives = {0, 1}, .blocks = 4096, .offset = 4096});
    EXPECT_EQ(host::find_volume(third)->state, VOL_NOT_AVAILABLE);
    EXPECT_FALSE(host::write_blocks(third, 0, random_blocks(1, 1)));

    r.keep_busy_while([&] { return host::find_volume(third)->state != VOL_OK; });
    EXPECT_EQ(host::find_volume(0)->state, VOL_OK);
    ASSERT_TRUE(ok(host::rescan()));
    const bytes data = random_blocks(4096, 3);
    EXPECT_TRUE(ok(host::write_blocks(third, 0, data)));
    r.finish_moves();
    r.check_every_block();
    EXPECT_TRUE(volume_holds(third, 0, data));
}

TEST(SharedSpare, GoesToTheVolumeThatWaitsForItWhenAnotherNeedsItNoMore)
{
    const host::volume_change elsewhere{.drives = drives{1, 3}};
    const std::pair<const char *, std::function<void()>> ways[] = {
        {"moved", [&] { host::change_volume(0, elsewhere); }},
        {"deleted", [] { host::delete_volume(0); }},
        {"without spares", [] { host::set_spares(0, {}); }},
    };
    for (const auto &[name, change] : ways) {
        moving_rig r;
        for (const drives &members : {drives{0, 1}, drives{4, 5}})
            r.add_volume({.level = raid1, .drives = members, .spares = {2}});
        host::fail_drive(0);
        ASSERT_TRUE(eventually([] { return !host::find_volume(0)->active_spares.empty(); }));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        host::fail_drive(4);
        ASSERT_TRUE(reaches_state(1, VOL_DEGRADED));
        change();
        EXPECT_TRUE(reaches_state(1, VOL_OK)) << name;
    }
}

TEST(AbsentSpare, StaysOneWhenItsVolumeGrowsOrIsMoved)
{
    for (const bool returns_during_move : {true, false}) {
        moving_rig r;
        r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 2048, .spares = {4}});
        r.pull(4);
        ASSERT_TRUE(eventually([] { return !host::identify_drive(4); }));

        host::change_volume(0, {.blocks = 4096});
        EXPECT_EQ(capacity_of(0), 4096u);
        r.slow_disks_down(20 * NS_PER_MS);
        host::change_volume(0, {.level = raid5, .drives = drives{0, 1, 2}, .blocks = 4096});
        if (returns_during_move)
            r.plug(4, r.disk(4));
        r.finish_moves();
        r.slow_disks_down(0);
        if (!returns_during_move)
            r.plug(4, r.disk(4));

        host::fail_drive(0);
        ASSERT_TRUE(eventually([] { return host::find_volume(0)->active_spares == drives{4}; }));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        host::fail_drive(1);
        r.check_every_block();
    }
}

TEST(SharedSpare, KeepsAVolumeFromGrowingOverAnother)
{
    moving_rig r;
    r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 2048, .spares = {4}, .offset = 0});
    r.add_volume({.level = raid1, .drives = {2, 3}, .blocks = 2048, .spares = {4}, .offset = 4096});
    for (const unsigned unit : {0, 1}) {
        host::fail_drive(2 * unit);
        ASSERT_TRUE(eventually([=] { return !host::find_volume(unit)->active_spares.empty(); }));
        ASSERT_TRUE(reaches_state(unit, VOL_OK));
    }

    config_buffer buffer = host::sense_configuration(0);
    buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
    buffer.big_blocks_on_volume = 4097;
    EXPECT_THROW(host::set_configuration(0, buffer), host::configuration_refused);
    buffer.big_blocks_on_volume = 4096;
    host::set_configuration(0, buffer);
    EXPECT_EQ(capacity_of(0), 4096u);
    EXPECT_TRUE(ok(host::write_blocks(0, 2048, random_blocks(2048, 1))));
    for (const unsigned drive : {1, 3})
        host::fail_drive(drive);
    r.check_every_block();
}

// Disks 0 and 2 have announced their failure, but other volumes can't do without them, and so the move waits.
TEST(SharedSpare, KeepsAVolumeFromGrowingIntoRoomThatAnotherHasYetToLeave)
{
    moving_rig r;
    for (const unsigned drive : {0, 2})
        r.add_volume({.drives = {drive}, .blocks = 1024});
    r.add_volume({.level = raid1, .drives = {0, 1}, .blocks = 1024, .spares = {}, .offset = 2048});
    r.add_volume({.level = raid1, .drives = {2, 3}, .blocks = 1024, .spares = {}, .offset = 4096});
    r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
    for (const unsigned unit : {2, 3}) {
        host::set_spares(unit, {4});
        r.console("test set_predict_fail_drive " + std::to_string(2 * unit - 4));
        ASSERT_TRUE(eventually([=] { return host::find_volume(unit)->active_spares == drives{4}; }));
        ASSERT_TRUE(reaches_state(unit, VOL_OK));
    }

    host::change_volume(3, {.level = raid5, .drives = drives{2, 3, 5}, .blocks = 1024});
    EXPECT_THROW(host::change_volume(2, {.blocks = 3072}), host::configuration_refused);
    r.check_every_block();
}

TEST(SharedSpare, GoesOnStandingInAfterItHasBeenAMemberElsewhere)
{
    rig r({.disks = 5, .data_blocks = 1024});
    const auto roaming = [](config_buffer &buffer) { buffer.more_unit_flags |= UNIT_ROAMING_SPARES; };
    const filled_volume taker({.level = raid1, .drives = {0, 1}, .spares = {4}, .alter = roaming});
    const filled_volume parity({.level = raid5, .drives = {1, 2, 3}, .spares = {4}});
    host::fail_drive(2);
    ASSERT_TRUE(eventually([&] { return host::find_volume(parity.unit)->active_spares == drives{4}; }));
    ASSERT_TRUE(reaches_state(parity.unit, VOL_OK));
    host::fail_drive(0);
    ASSERT_TRUE(eventually([&] { return host::find_volume(taker.unit)->members == drives{4, 1}; }));
    host::fail_drive(3);

    host::delete_volume(taker.unit);
    host::set_spares(parity.unit, {4});
    EXPECT_TRUE(parity.is_whole(VOL_DEGRADED));
}

// Both takers lose the same member, but for one of them the spare has no room.
TEST(SharedSpare, BecomesAMemberOnlyWhereItStandsInForNobody)
{
    rig r({.disks = 5, .data_blocks = 1024});
    const auto roaming = [](config_buffer &buffer) { buffer.more_unit_flags |= UNIT_ROAMING_SPARES; };
    const filled_volume spared({.level = raid1, .drives = {0, 1}, .spares = {4}});
    const filled_volume beside({.level = raid1, .drives = {2, 3}, .spares = {4}, .alter = roaming});
    const filled_volume behind({.level = raid1, .drives = {2, 3}, .spares = {4}, .alter = roaming});
    host::fail_drive(0);
    ASSERT_TRUE(eventually([&] { return host::find_volume(spared.unit)->active_spares == drives{4}; }));
    ASSERT_TRUE(reaches_state(spared.unit, VOL_OK));

    host::fail_drive(2);
    ASSERT_TRUE(eventually([&] { return host::find_volume(behind.unit)->members == drives{4, 3}; }));
    ASSERT_TRUE(reaches_state(behind.unit, VOL_OK));
    host::fail_drive(1);
    EXPECT_TRUE(spared.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(beside.is_whole(VOL_DEGRADED));
    EXPECT_TRUE(behind.is_whole());
}

TEST(Expansion, OneThatCannotBeCarriedOutIsRefusedAndChangesNothing)
{
    moving_rig r;
    r.add_volume({.drives = {0, 1}, .blocks = 8192, .offset = 2048});
    r.add_volume({.level = raid1, .drives = {2, 3}, .blocks = 2048});
    const auto contents = [&] { return r.disk(0).peek(0, r.disk(0).blocks()); };
    const auto refused = [&](unsigned unit, host::volume_request request, const char *reason) {
        const config_buffer before = host::sense_configuration(unit);
        request.unit = unit;
        r.clear_log();
        EXPECT_TRUE(controller_refuses(request)) << reason;
        EXPECT_TRUE(r.logged(reason)) << reason;
        EXPECT_TRUE(std::ranges::equal(bytes_of(host::sense_configuration(unit)), bytes_of(before))) << reason;
    };

    msleep(20'000);  // for the saves that are still due
    const bytes before = contents();
    refused(0, {.drives = {0, 1}, .blocks = 4096, .offset = 2048}, "would shrink");
    refused(0, {.drives = {0, 1, 4}, .offset = 4096}, "overwritten before it is moved");
    refused(0, {.drives = {0}, .offset = 0}, "overwritten before it is moved");
    msleep(20'000);
    EXPECT_TRUE(same_blocks(contents(), before));
    const auto allow_absent = [](config_buffer &it) { it.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES; };
    host::fail_drive(5);
    refused(0, {.drives = {0, 1, 5}, .blocks = 8192, .offset = 2048, .alter = allow_absent}, "absent or offline");
    host::fail_drive(3);
    refused(1, {.drives = {2, 4}, .offset = 0}, "not OK");

    r.slow_disks_down(50 * NS_PER_MS);
    host::change_volume(0, {.drives = drives{1, 4}, .blocks = 8192});
    refused(0, {.drives = {0, 1, 4}, .offset = 2048}, "NEEDS_EXPAND");
    r.add_volume({.drives = {0}, .blocks = 1024, .offset = 0});
    for (const unsigned strip : {16, 256})
        refused(2, {.drives = {0}, .strip_blocks = strip, .blocks = 4096, .offset = 0}, "yet to be moved out");
    r.finish_moves();

    r.server().module()->backup().misbehave({.no_source = true});
    msleep(60'000);
    refused(0, {.drives = {0, 1, 4}, .offset = 2048}, "not ready");
    r.check_every_block();
}

// Unit 0 as another controller would have queued it: for a place 512 blocks further up the same drives.
void queue_on_the_disks(rig &r, bool upward)
{
    r.unload();
    for (unsigned disk : {0, 1}) {
        stored_record record(r.disk(disk));
        const size_t cfg = stored_record::cfg(0);
        std::copy_n(&record.data[cfg], stored_record::CFG_BYTES, &record.data[cfg + stored_record::CFG_BYTES]);
        record.set(stored_record::EXPANSION_COUNT, 1);
        record.set(stored_record::unit(0) + offsetof(logical, expand.upward), upward);
        record.set(cfg + offsetof(logical_data, offset_to_data), 512, 8);
        record.seal();
        record.write_both_copies(r.disk(disk));
    }
    r.load();
}

TEST(Expansion, AQueueThatArrivesOnTheDisksIsObeyedOnlyInASafeDirection)
{
    for (const bool upward : {true, false}) {
        moving_rig r;
        r.add_volume({.drives = {0, 1}, .blocks = 8192});
        queue_on_the_disks(r, upward);
        msleep(10'000);
        EXPECT_EQ(host::find_volume(0)->state, upward ? VOL_NEEDS_EXPAND : VOL_OK);
        EXPECT_EQ(expand_disable_code(), upward ? 0x10 : 0x01);
        r.check_every_block();
    }
}

TEST(Expansion, WithoutTheModuleAQueuedVolumeWaitsInItsOldLayout)
{
    for (const auto board : {machine::board::split_6_4, machine::board::eight_port, machine::board::lone_ahci6}) {
        rig r({.disks = 3, .data_blocks = 2048, .server = {.kind = board}});
        filled_volume mirror({.level = raid1, .drives = {0, 1}});
        EXPECT_EQ(host::sense_expand_ability().abilities, 0u);
        EXPECT_THROW(host::change_volume(0, {.drives = drives{0, 2}}), host::management_error);
        host::change_volume(0, {.blocks = 1024});
        EXPECT_EQ(capacity_of(0), 1024u);

        queue_on_the_disks(r, false);
        mirror.refill(2);
        r.pull(1);
        msleep(1000);
        r.plug(1, r.disk(2));
        ASSERT_TRUE(eventually([&] { return r.disk(2).peek(0, 384) == mirror.data; }));
        msleep(1000);
        host::fail_drive(0);
        EXPECT_TRUE(mirror.is_whole(VOL_NEEDS_EXPAND));
        EXPECT_EQ(expand_disable_code(), 0x10);
    }
}

TEST(Expansion, TheControllerTellsWhichUnitsItCanTransform)
{
    moving_rig r;
    host::create_volume({.drives = {0}});
    host::create_volume({.drives = {1}});
    host::fail_drive(1);

    const host::reply answer = host::bmic_read(BMIC_SENSE_EXP_ABILITY, 116);
    bytes expected = {0x1F, 0, 0, 0, 0, 0, 2, 0, 0, 2};
    expected.resize(40, 1);
    expected.insert(expected.end(), {52, 0, 64, 0, 116, 0, 0, 0, 52, 0, 0, 0, 0, 2});
    expected.resize(116, 1);
    EXPECT_EQ(answer.data, expected);
}

}  // namespace
}  // namespace tarvo::test
