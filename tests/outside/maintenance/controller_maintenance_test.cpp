// The NVRAMs raw, the debug command, and clearing the configuration.
#include "firmware/protocol/bmic/component_buffers.h"
#include "firmware/protocol/bmic/nvram_buffers.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

host::reply read_nvram(u8 id, u16 offset, size_t length)
{
    return host::bmic_read(BMIC_I2C_NVRAM_PASSTHRU, length, {.parameter = nvram_passthru_parameter(id, false, offset)});
}

host::reply write_nvram(u8 id, u16 offset, const bytes &data)
{
    return host::bmic_write(BMIC_I2C_NVRAM_PASSTHRU, data, {.parameter = nvram_passthru_parameter(id, true, offset)});
}

host::reply clear_config(u32 actions, u32 drive = CLEAR_EVERY_DRIVE)
{
    return host::bmic_write(BMIC_CLEAR_CONFIG, bytes_of(clear_config_buffer{actions, drive}));
}

bool has_record(const machine::disk &disk)
{
    return std::ranges::any_of(std::array{207, 2048, 2724},
                               [&](u64 place) { return disk.peek(metadata_block(disk, place)) != bytes(BLOCK_BYTES); });
}

TEST(RawNvram, IsReadAndWrittenWithinItsSizeAndOneThatIsSilentGivesNoBytes)
{
    for (const machine::board board : ALL_BOARDS) {
        rig r({.disks = 1, .server = {.kind = board}});
        const bool answers = board != machine::board::lone_ahci6;
        const bytes data{1, 2, 3, 4, 5, 6};
        EXPECT_EQ(bool(write_nvram(NVRAM_ID_LOCAL, 8186, data)), answers);
        const host::reply part = read_nvram(NVRAM_ID_LOCAL, 8186, 6),
                          whole = host::bmic_read(BMIC_SENSE_LOCAL_NVRAM, 8192);
        ASSERT_EQ(std::pair(bool(part), bool(whole)), std::pair(answers, answers));
        if (answers) {
            EXPECT_EQ(part.data, data);
            EXPECT_EQ(bytes(whole.data.end() - 6, whole.data.end()), data);
        }

        EXPECT_TRUE(is_refused(write_nvram(NVRAM_ID_LOCAL, 8187, data)));
        EXPECT_TRUE(is_refused(read_nvram(NVRAM_ID_BOOTSTRAP, 0xFFFF, 2)));
        EXPECT_TRUE(is_refused(read_nvram(NVRAM_ID_LOCAL, 0, 0)));
        for (const u8 id : {7, 8, 255})
            EXPECT_FALSE(read_nvram(id, 0, 1)) << int{id};
        for (const u8 opcode : {BMIC_SENSE_CACHE_NVRAM, BMIC_SENSE_FACTORY_NVRAM}) {
            const host::reply nothing = host::bmic_read(opcode, 256);
            EXPECT_FALSE(nothing);
            EXPECT_EQ(nothing.data, bytes(nothing.data.size()));
        }
        EXPECT_FALSE(host::bmic_write(BMIC_SET_FACTORY_NVRAM, bytes(256)));
    }
}

TEST(FirmwareDebug, AnswersEverySubCommand)
{
    rig r({.disks = 2});
    const filled_volume volume({.drives = {1}});
    r.console("ris set_bandwidth 1 7 8 9");
    const auto ask = [](u32 subcommand, u8 unit = 0, size_t length = 60) {
        return host::bmic_read(BMIC_FIRMWARE_DEBUG, length, {.unit = unit, .parameter = subcommand});
    };

    const std::vector<u32> succeeding = {3, 5, 6, 16, 17, 19, 20, 21, 23};
    for (u32 subcommand = 0; subcommand < 26; subcommand++)
        if (subcommand != 2 && subcommand != 4) {
            EXPECT_EQ(bool(ask(subcommand)), std::ranges::count(succeeding, subcommand) != 0) << subcommand;
        }

    const auto memory = ask(DEBUG_MEMORY, 3).as<debug_memory_reply>();
    EXPECT_EQ(memory.sector_bytes, 512u);
    EXPECT_EQ(memory.used + memory.available, memory.size);
    EXPECT_EQ(ask(DEBUG_DRIVE_BANDWIDTH, 1).as<debug_bandwidth_reply>().on_drive.test_state, 8u);
    EXPECT_NE(ask(DEBUG_LINK_RATES).data.at(0), 0);
    EXPECT_FALSE(ask(DEBUG_MEMORY, 6));
    EXPECT_FALSE(ask(DEBUG_MEMORY, 3, 23));
    EXPECT_FALSE(ask(DEBUG_DRIVE_BANDWIDTH, 32));
    EXPECT_FALSE(ask(DEBUG_READ_SENSOR, 100));
    EXPECT_FALSE(ask(DEBUG_SET_SENSOR_FAILURES, 100));
}

TEST(ClearConfig, TakesRecordsOnlyFromDrivesThatNoVolumeUsesAndSaysWhenItCannot)
{
    rig r({.disks = 5});
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}, .spares = {2}});
    for (const unsigned drive : {3, 4})
        for (const u64 place : {207, 2048, 2724})
            r.disk(drive).poke(metadata_block(r.disk(drive), place), r.disk(0).peek(metadata_block(r.disk(0), 2048)));

    EXPECT_TRUE(is_refused(host::bmic_write(BMIC_CLEAR_CONFIG, bytes{3, 0, 0, 0})));
    EXPECT_TRUE(ok(clear_config(4)));
    for (const u32 drive : {0, 2, 3, 1000})
        EXPECT_TRUE(ok(clear_config(CLEAR_UNUSED_RECORDS, drive)));
    for (unsigned drive = 0; drive < 5; drive++)
        EXPECT_EQ(has_record(r.disk(drive)), drive != 3) << drive;

    r.disk(4).on_command([](const machine::ata_command &command) {
        return machine::fault{command.is_write() ? machine::fault::abort : machine::fault::none};
    });
    EXPECT_FALSE(clear_config(CLEAR_UNUSED_RECORDS));
    EXPECT_TRUE(volume.is_whole());
}

TEST(ClearConfig, TakesTheRecordOfAFailedDriveToo)
{
    rig r({.disks = 3, .data_blocks = 1000});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    const filled_volume single({.drives = {2}});
    host::fail_drive(1);
    EXPECT_TRUE(ok(clear_config(CLEAR_VOLUMES)));
    for (unsigned drive = 0; drive < 3; drive++)
        EXPECT_FALSE(has_record(r.disk(drive))) << drive;
    r.restart();
    EXPECT_EQ(host::list_volumes().size(), 0u);
}

TEST(ClearConfig, ACutAtAnyWriteLeavesEachVolumeWholeOrGone)
{
    bool was_cut = true, kept = false;
    for (unsigned cut_at = 1; was_cut; cut_at++) {
        SCOPED_TRACE(cut_at);
        rig r({.disks = 5, .data_blocks = 1000, .seed = cut_at});
        const filled_volume first({.level = host::raid_level::raid5, .drives = {0, 1, 2}, .spares = {4}});

        // Disk 3 has an older record, as a former member would, and the spare falls asleep with its own.
        for (const u64 place : {2048, 2724})
            r.disk(3).poke(metadata_block(r.disk(3), place), r.disk(0).peek(metadata_block(r.disk(0), place), 676));
        const filled_volume second({.drives = {0, 1, 2}});
        let_seconds_pass(130);
        unsigned writes = 0;
        for (unsigned drive = 0; drive < 5; drive++)
            r.disk(drive).on_command([&](const machine::ata_command &command) {
                return command.is_write() && ++writes == cut_at
                           ? machine::fault{.only_blocks = cut_at % 2 ? 1 : ~0u, .after = [&] { r.cut_power(); }}
                           : machine::fault{};
            });
        was_cut = r.run_until_power_cut([] { EXPECT_TRUE(ok(clear_config(CLEAR_VOLUMES))); });
        writes = cut_at;
        r.restart();

        for (const filled_volume *volume : {&first, &second}) {
            if (host::find_volume(volume->unit)) {
                EXPECT_TRUE(was_cut && volume->is_whole());
                kept = true;
            }
        }
        for (unsigned drive = 0; drive < 5 && !was_cut; drive++)
            EXPECT_FALSE(has_record(r.disk(drive)));
    }
    EXPECT_TRUE(kept) << "a cut in the first write";
}

TEST(ClearConfig, ACutInAnAbnormalStateLeavesTheOtherVolumesWholeOrGoneToo)
{
    bool was_cut = true;
    for (unsigned cut_at = 1; was_cut; cut_at++) {
        SCOPED_TRACE(cut_at);
        rig r({.disks = 5, .data_blocks = 1000, .seed = cut_at});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
        const filled_volume parity({.level = host::raid_level::raid5, .drives = {2, 3, 4}});

        // The good disk of the mirror is replaced instead of the failed one.
        host::fail_drive(1);
        r.unload();
        r.pull(0);
        r.pull(1);
        r.plug(0, r.new_disk());
        r.load();
        ASSERT_EQ(host::find_volume(mirror.unit)->state, VOL_WRONG_REPLACE);

        unsigned writes = 0;
        for (unsigned drive = 2; drive < 6; drive++)
            r.disk(drive).on_command([&](const machine::ata_command &command) {
                return command.is_write() && ++writes == cut_at ? machine::fault{.after = [&] { r.cut_power(); }}
                                                                : machine::fault{};
            });
        was_cut = r.run_until_power_cut([] { EXPECT_TRUE(ok(clear_config(CLEAR_VOLUMES))); });
        writes = cut_at;
        r.pull(0);
        r.restart();
        if (host::find_volume(parity.unit)) {
            EXPECT_TRUE(was_cut && parity.is_whole());
        }
    }
}

}  // namespace
}  // namespace tarvo::test
