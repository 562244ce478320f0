// Creating, listing, changing and deleting volumes.
#include <cstring>
#include <random>

#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/volumes/controller_flags.h"
#include "host/expansion.h"
#include "host/repair.h"
#include "tests/support/filled_volume.h"
#include "tests/support/stored_record.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using drives = std::vector<unsigned>;

TEST(Configuration, VolumesAreCreatedListedAndDeleted)
{
    rig r({.disks = 7, .data_blocks = 4100});
    EXPECT_TRUE(host::list_volumes().empty());
    ASSERT_EQ(host::list_drives().size(), 7u);
    EXPECT_EQ(host::list_drives()[6].serial_number, r.disk(6).serial_number());
    EXPECT_EQ(host::list_drives()[6].blocks, r.disk(6).blocks());

    EXPECT_EQ(
        host::create_volume({.level = raid5, .drives = {2, 0, 1}, .strip_blocks = 64, .blocks = 1000, .spares = {6}}),
        0u);
    EXPECT_EQ(host::create_volume({.level = raid0, .drives = {0, 1, 2}, .strip_blocks = 32}), 1u);
    EXPECT_EQ(host::create_volume({.level = raid1_triple, .drives = {3, 4, 5}}), 2u);

    const auto volumes = host::list_volumes();
    ASSERT_EQ(volumes.size(), 3u);
    EXPECT_EQ(volumes[0].level, raid5);
    EXPECT_EQ(volumes[0].members, (drives{2, 0, 1}));
    EXPECT_EQ(volumes[0].spares, drives{6});
    EXPECT_EQ(volumes[0].blocks, 1000u);
    EXPECT_EQ(volumes[0].blocks_per_drive, 512u);

    // 3,588 blocks are left on each drive: 112 whole rows, and 4 blocks of a first strip.
    EXPECT_EQ(volumes[1].offset, 512u);
    EXPECT_EQ(volumes[1].blocks, 112u * 3 * 32 + 4);
    EXPECT_EQ(volumes[2].level, raid1_triple);
    EXPECT_EQ(volumes[2].blocks, 4100u);
    for (const auto &volume : volumes) {
        EXPECT_STREQ(volume.state_name(), "OK");
        EXPECT_EQ(host::identify_unit(volume.unit).block_count, volume.blocks);
        EXPECT_TRUE(host::is_scsi_device(volume.unit));
    }
    EXPECT_NE(memcmp(host::identify_unit(0).inquiry_vpd_page_83_id, host::identify_unit(1).inquiry_vpd_page_83_id, 16),
              0);

    host::delete_volume(0);
    host::delete_volume(2);
    EXPECT_FALSE(host::is_scsi_device(0));
    for (unsigned disk = 0; disk < 7; disk++)
        EXPECT_EQ(stored_record(r.disk(disk), stored_record::SECOND_COPY).is_blank(), disk > 2) << "disk " << disk;

    r.reload();
    ASSERT_EQ(host::list_volumes().size(), 1u);
    EXPECT_EQ(host::list_volumes()[0].unit, 1u);
    EXPECT_EQ(host::create_volume({.level = raid1, .drives = {3, 4}}), 0u);
}

TEST(Configuration, ImpossibleOnesAreRefusedWithTheirReasonAndChangeNothing)
{
    rig r({.disks = 6, .data_blocks = 4096});
    r.unload();
    r.plug(6, r.new_disk(1024));
    r.plug(7, r.new_disk(4096, {.rotation_rate = 1}));
    r.load();
    const filled_volume existing({.level = raid1, .drives = {0, 1}, .spares = {2}});

    const auto altered = [](std::function<void(config_buffer &)> alter) {
        return host::volume_request{.level = raid5, .drives = {3, 4, 5}, .alter = std::move(alter)};
    };
    const std::pair<const char *, host::volume_request> cases[] = {
        {"U10 >= U10", {.drives = {3}, .unit = 10}},
        {"drive in map is not present! (D009)", {.drives = {3, 9}}},
        {"drive in spare map is not present! (D009)", {.level = raid1, .drives = {3, 4}, .spares = {9}}},
        {"data drive in spare map! (D004)", {.level = raid1, .drives = {3, 4}, .spares = {4}}},
        {"spare not large enough", {.level = raid1, .drives = {3, 4}, .spares = {6}}},
        {"spare not allowed for RAID 0", {.drives = {3}, .spares = {4}}},
        {"check drive type (mix_flags=3, D007", {.drives = {3, 7}}},
        {"requires even drive count", {.level = raid1, .drives = {3, 4, 5}}},
        {"insufficient drive count", {.level = raid5, .drives = {3, 4}}},
        {"parity drive count incorrect", {.level = raid5, .drives = {3}}},
        {"at least one primary drive", {.level = raid1_triple, .drives = {3, 4}}},
        {"only supports N between 3 and 3", {.level = raid1_triple, .drives = {3, 4, 5, 6}}},
        {"invalid strip size", {.drives = {3}, .strip_blocks = 0}},
        {"invalid strip size", {.drives = {3}, .strip_blocks = 24, .direct = true}},
        {"invalid strip size", {.level = raid5, .drives = {3, 4, 5}, .strip_blocks = 2048}},
        {"unsupported DIRECT_MAP", {.drives = {3, 4}, .direct = true}},
        {"too many blocks", {.drives = {3, 4}, .blocks = 8193}},
        {"not enough space", {.drives = {3}, .offset = 4096}},
        {"not enough space", {.drives = {3}, .offset = ~u64{0} - 100}},
        {"would overlap existing data", {.drives = {1}, .offset = 383}},
        {"spare D001", {.level = raid1, .drives = {3, 4}, .spares = {1}}},
        {"spare D002", {.drives = {2}}},
        {"unknown fault tolerance! (1)", altered([](auto &b) { b.fault_tolerance_mode = 1; })},
        {"unknown fault tolerance! (259)", altered([](auto &b) { b.fault_tolerance_mode = 0x103; })},
        {"invalid distribution mode", altered([](auto &b) { b.data_distribution_mode = DISTRIBUTION_PARITY_GROUPS; })},
        {"invalid drive/parity_group counts",
         altered([](auto &b) { b.data_distribution_mode = DISTRIBUTION_PARITY_GROUPS, b.num_parity_groups = 0; })},
        {"invalid phys drive cnt", altered([](auto &b) { b.controller_physical_drive_count = 33; })},
        {"did not match phys drive count", altered([](auto &b) { b.logical_unit_physical_drive_count = 4; })},
        {"invalid block size", altered([](auto &b) { b.block_size_in_bytes = 4096; })},
        {"parity shift factor too large", altered([](auto &b) { b.parity_shift_factor = 65; })},
        {"invalid extended drive/spare map",
         altered([](auto &b) { b.total_structure_length = 9000, b.offset_to_eda_map = 370; })},
        {"not present! (D040)",
         altered([](auto &b) { b.offset_to_eda_map = 0, b.big_spare_assignment_map[1] = 0x100; })},
        {"C*H*S exceeds", altered([](auto &b) {
             b.drive_parameter_table = {.cylinders_shuffled = 9, .heads = 32, .sectors_per_track = 32};
         })},
    };

    const u64 signature = stored_record(r.disk(0)).get(stored_record::SIGNATURE, 4);
    for (const auto &[reason, request] : cases) {
        r.clear_log();
        EXPECT_THROW(host::create_volume(request), host::management_error) << reason;
        EXPECT_TRUE(r.logged(reason)) << reason;
    }

    // A buffer that stops before its drive count must not be taken for a deletion.
    EXPECT_FALSE(host::bmic_write(BMIC_SET_CONFIG, bytes(8)));

    EXPECT_EQ(host::list_volumes().size(), 1u);
    EXPECT_TRUE(existing.is_whole());
    EXPECT_EQ(stored_record(r.disk(0)).get(stored_record::SIGNATURE, 4), signature);
    EXPECT_TRUE(stored_record(r.disk(3)).is_blank());
}

// A few bytes of a good buffer, among those that the checks and the layouts depend on.
void garble(config_buffer &buffer, std::mt19937_64 &random)
{
    const std::pair<size_t, size_t> regions[] = {{6, 13}, {6, 13},  {24, 22},  {50, 2},  {57, 1},
                                                 {66, 7}, {131, 1}, {250, 18}, {300, 16}};
    for (u64 changes = 1 + random() % 3; changes > 0; changes--) {
        const auto [start, length] = regions[random() % std::size(regions)];
        reinterpret_cast<u8 *>(&buffer)[start + random() % length] =
            static_cast<u8>(random() % (random() % 2 ? 8 : 256));
    }
}

// A volume that the command takes and the next load refuses would take all the others with it.
TEST(Configuration, WhateverIsAcceptedOfGarbledOnesWorksAndComesBack)
{
    const host::volume_request requests[] = {{.drives = {0, 1}},
                                             {.level = raid1, .drives = {0, 1}, .direct = true},
                                             {.level = raid1_triple, .drives = {0, 1, 2}, .spares = {3}},
                                             {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16}};
    for (u64 seed : seeds(1)) {
        rig r({.disks = 4, .data_blocks = 1024, .seed = seed});
        const filled_volume bystander({.drives = {0}});
        std::mt19937_64 random(seed);

        unsigned accepted = 0;
        for (unsigned round = 0; accepted < 12 && !HasFailure(); round++) {
            ASSERT_LT(round, 500u) << "hardly any is accepted";
            SCOPED_TRACE(testing::Message() << "round " << round);
            host::volume_request request = requests[round % std::size(requests)];
            request.alter = [&](config_buffer &buffer) { garble(buffer, random); };
            try {
                host::create_volume(request);
            } catch (const host::management_error &) {
                continue;
            }

            accepted++;
            const u64 blocks = host::find_volume(1)->blocks;
            const bytes data = random_blocks(blocks, round);
            const bool refuses = host::sense_configuration(1).surface_analysis_control.has(SURFACE_READS_REFUSED |
                                                                                           SURFACE_WRITES_REFUSED);
            EXPECT_TRUE(refuses || host::write_blocks(1, 0, data));
            r.reload();
            ASSERT_TRUE(bystander.is_whole());
            EXPECT_TRUE(refuses || volume_holds(1, 0, data));
            host::delete_volume(1);
        }
    }
}

TEST(Configuration, ChangedParametersKeepDataIdentityAndAnActiveSpare)
{
    rig r({.disks = 5, .data_blocks = 4096});
    const filled_volume volume({.level = raid5, .drives = {2, 0, 1}, .spares = {3}});
    host::fail_drive(0);
    ASSERT_TRUE(eventually(
        [] { return host::find_volume(0)->active_spares == drives{3} && host::find_volume(0)->state == VOL_OK; }));
    const identify_unit_reply before = host::identify_unit(0);

    config_buffer buffer = host::sense_configuration(0);
    buffer.configuration_signature += 1;
    buffer.operating_system = 0x1234;
    buffer.big_blocks_on_volume = 2048;
    buffer.extended_spare_assignment_map |= 1 << 4;
    buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
    host::set_configuration(0, buffer);
    host::fail_drive(1);
    ASSERT_TRUE(eventually([] {
        return host::find_volume(0)->active_spares == drives{3, 4} && host::find_volume(0)->state == VOL_OK;
    }));

    EXPECT_TRUE(volume.is_whole());
    EXPECT_EQ(host::sense_configuration(0).operating_system, 0x1234);
    EXPECT_EQ(host::identify_unit(0).block_count, 2048u);
    EXPECT_EQ(memcmp(host::identify_unit(0).inquiry_vpd_page_83_id, before.inquiry_vpd_page_83_id, 16), 0);

    // Another strip size is another volume.
    host::create_volume({.level = raid1, .drives = {3, 4}, .strip_blocks = 32, .unit = 0});
    EXPECT_NE(memcmp(host::identify_unit(0).inquiry_vpd_page_83_id, before.inquiry_vpd_page_83_id, 16), 0);
    EXPECT_EQ(host::identify_controller().volume_count, 1u);
}

TEST(Configuration, ASpareGivenToADegradedVolumeIsRebuiltAlsoWhenItsParametersChangeMeanwhile)
{
    rig r({.disks = 3, .data_blocks = 16384});
    const filled_volume mirror({.level = raid1, .drives = {1, 2}, .blocks = 16384});
    host::fail_drive(1);
    r.disk(0).answer_late(400'000'000);

    config_buffer buffer = host::sense_configuration(0);
    buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
    buffer.controller_physical_drive_count = 3;
    buffer.extended_spare_assignment_map = 1 << 0;
    host::set_configuration(0, buffer);
    ASSERT_TRUE(eventually([] { return host::find_volume(0)->rebuild_percent.value_or(0) > 0; }));

    buffer.operating_system = 1;
    host::set_configuration(0, buffer);
    EXPECT_NE(host::find_volume(0)->state, VOL_OK) << "the change has come too late";
    r.disk(0).answer_late(0);
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_EQ(host::sense_unit_status(0).spare_replaces[0], 1);
    EXPECT_TRUE(same_blocks(r.disk(0).peek(0, 16384), mirror.data));
}

// It has taken over from a member that has announced its failure, and that one's replacement is rebuilt from it.
TEST(Configuration, ASpareThatHasTheOnlyCopyStaysOne)
{
    const std::tuple<host::raid_level, drives, u64> cases[] = {
        {raid0, {0, 1}, 32000}, {raid1, {0, 1}, 16000}, {raid5, {0, 1, 3}, 32000}};
    for (const auto &[level, members, blocks] : cases) {
        rig r({.disks = 4, .data_blocks = 16384});
        const filled_volume volume({.level = level, .drives = members, .blocks = blocks});
        r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
        host::set_spares(0, {2});
        r.console("test set_predict_fail_drive 0");
        ASSERT_TRUE(eventually([] { return !host::identify_drive(0); }));
        r.pull(0);
        machine::disk &replacement = r.new_disk();
        replacement.on_command([](const machine::ata_command &command) {
            return machine::fault{.delay_ns = command.is_write() && command.lba < 16000 ? 5 * NS_PER_SECOND : 0};
        });
        r.plug(0, replacement);
        ASSERT_TRUE(reaches_state(0, VOL_REBUILDING));

        host::change_volume(0, {.blocks = blocks + 100});
        EXPECT_EQ(host::find_volume(0)->active_spares, drives{2});
        if (level != raid0)
            host::fail_drive(1);
        EXPECT_THROW(host::set_spares(0, {}), host::configuration_refused);
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(volume.is_whole());
    }
}

// The first disk that announced its failure is back at the start, and what the second has announced is not known yet.
TEST(Configuration, AStripedVolumeThatLeavesBothItsDisksOutlastsALossOfPower)
{
    rig r({.disks = 4});
    const filled_volume striped({.drives = {0, 1}});
    r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
    host::set_spares(0, {2, 3});
    r.console("test set_predict_fail_drive 0");
    ASSERT_TRUE(eventually([] { return !host::identify_drive(0); }));
    r.disk(3).on_command([](const machine::ata_command &command) {
        return machine::fault{.delay_ns = command.is_write() && command.lba < 384 ? 5 * NS_PER_SECOND : 0};
    });
    r.console("test set_predict_fail_drive 1");
    ASSERT_TRUE(reaches_state(0, VOL_REBUILDING));
    r.cut_power();
    r.restart();
    EXPECT_FALSE(host::is_down(*host::find_volume(0)));
    ASSERT_TRUE(reaches_state(0, VOL_OK));
    EXPECT_TRUE(striped.is_whole());
}

// Disk 0 has announced its failure, but another volume can't do without it. When disk 1 fails, it serves alone again.
TEST(Configuration, ParityFitsAMemberAndItsCopyAlike)
{
    constexpr u64 BLOCKS = 1024;
    for (const bool grows : {false, true}) {
        SCOPED_TRACE(grows);
        rig r({.disks = 4, .data_blocks = 4096});
        for (const unsigned drive : {0, 1, 2, 3})
            r.disk(drive).poke(0, random_blocks(4096, drive));
        const filled_volume striped({.drives = {0}});
        const unsigned parity =
            host::create_volume({.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = BLOCKS});
        if (grows) {
            EXPECT_TRUE(ok(host::write_blocks(parity, 0, random_blocks(BLOCKS, 4))));
        }
        r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
        host::set_spares(parity, {3});
        r.console("test set_predict_fail_drive 0");
        ASSERT_TRUE(eventually([&] { return host::find_volume(parity)->active_spares == drives{3}; }));
        ASSERT_TRUE(reaches_state(parity, VOL_OK));

        if (grows)
            host::change_volume(parity, {.blocks = 2 * BLOCKS});
        const u64 first = grows ? BLOCKS : 0;
        const bytes strip = random_blocks(16, 5);
        for (u64 block = first; block < first + BLOCKS; block += 48)
            EXPECT_TRUE(ok(host::write_blocks(parity, block, strip)));
        host::fail_drive(1);
        for (u64 block = first; block < first + BLOCKS; block += 48)
            EXPECT_TRUE(volume_holds(parity, block, strip));
        EXPECT_TRUE(striped.is_whole());
    }
}

// Disk 0 has announced its failure, but another volume can't do without it. Only the copy has all data.
TEST(Configuration, AStripedVolumeThatGrowsKeepsTheGoodCopyOfAMember)
{
    rig r({.disks = 3, .data_blocks = 4096});
    const filled_volume single({.drives = {0}}), striped({.drives = {0, 1}});
    r.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
    host::set_spares(striped.unit, {2});
    r.console("test set_predict_fail_drive 0");
    ASSERT_TRUE(eventually([&] { return host::find_volume(striped.unit)->active_spares == drives{2}; }));
    ASSERT_TRUE(reaches_state(striped.unit, VOL_OK));

    r.disk(0).damage(host::find_volume(striped.unit)->offset, 8);
    host::change_volume(striped.unit, {.blocks = 1024});
    ASSERT_TRUE(reaches_state(striped.unit, VOL_OK));
    msleep(5000);
    EXPECT_TRUE(striped.is_whole());
}

TEST(Configuration, ChangesWhileTheHostUsesAnotherVolumeOnTheSameDrives)
{
    for (u64 seed : seeds(2)) {
        rig r({.disks = 4, .data_blocks = 2048, .seed = seed});
        volume_model busy(r, {.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 1024});
        std::atomic<bool> done{false};
        thread tool("tool", [&] {
            for (int round = 0; round < 3; round++) {
                host::delete_volume(host::create_volume({.level = raid1, .drives = {2, 3}}));
                host::set_configuration(0, host::sense_configuration(0));
            }
            done = true;
        });
        for (u64 run = 0; !done && !HasFailure(); run++)
            busy.run({.seed = seed + run, .commands = 20, .longest = 48});
        tool.join();

        busy.read_all();
        EXPECT_TRUE(busy.disks_agree());
    }
}

TEST(Configuration, MirrorPairsAndUnitsThatDoNotExistAreSensed)
{
    rig r({.disks = 7, .data_blocks = 1024});
    host::create_volume({.level = raid1, .drives = {3, 0, 1, 2}});
    host::create_volume({.level = raid5, .drives = {4, 5, 6}});

    const auto pairs = host::bmic_read(BMIC_SENSE_MIRROR_PAIRS, sizeof(mirror_pairs_reply)).as<mirror_pairs_reply>();
    EXPECT_EQ(drives(pairs.partner, pairs.partner + 5), (drives{2, 3, 0, 1, 4}));
    EXPECT_FALSE(host::bmic_read(BMIC_SENSE_MIRROR_PAIRS, sizeof pairs, {.unit = 1}));

    for (u8 unit : {2, 63, 200}) {
        EXPECT_EQ(host::bmic_read(BMIC_ID_UNIT, 118, {unit}).as<identify_unit_reply>().volume_identifier, 0xFFFFFFFF);
        EXPECT_EQ(host::bmic_read(BMIC_SENSE_UNIT_STATUS, 1240, {unit}).as<unit_status_reply>().unit_status,
                  VOL_UNUSED);
        EXPECT_EQ(host::bmic_read(BMIC_SENSE_CONFIG, 372, {unit}).as<config_buffer>().total_structure_length, 372u);
        EXPECT_FALSE(host::bmic_read(BMIC_SENSE_MIRROR_PAIRS, sizeof pairs, {unit}));
        EXPECT_FALSE(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {unit}));
    }
    EXPECT_FALSE(host::bmic_write(BMIC_BYPASS_UNIT_STATE, {}, {.unit = 200}));
    EXPECT_FALSE(host::bmic_write(BMIC_FAIL_DRIVE, bytes{32}));

    EXPECT_NE(r.console("ris show_all").find("U00 from 4 drives: D003 D000 D001 D002"), std::string::npos);
    EXPECT_NE(r.console("ris show_logicals").find("global_ris->array.logical[1]"), std::string::npos);
    EXPECT_NE(r.console("test has_ris 4").find("D004 has a RIS present"), std::string::npos);
}

}  // namespace
}  // namespace tarvo::test
