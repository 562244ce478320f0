// SENSE_CACHE, SET_CACHE and FLUSH_CACHE, and the console's view of the cache.
#include "tests/support/backed_volume.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

using machine::board;

testing::AssertionResult says(const std::string &answer, const char *text)
{
    return testing::AssertionResult(answer.find(text) != answer.npos) << answer;
}

// Whether a stream over the start of the volume is served mostly from the cache.
bool is_read_ahead(rig &r, unsigned unit, unsigned disk)
{
    constexpr unsigned READS = 40, BLOCKS = 8;
    const auto commands = std::make_shared<std::atomic<unsigned>>(0);
    r.disk(disk).on_command([=](const machine::ata_command &command) {
        *commands += command.is_read();
        return machine::fault{};
    });
    bytes data(BLOCKS * BLOCK_BYTES);
    for (unsigned read = 0; read < READS; read++)
        EXPECT_TRUE(ok(host::read_blocks(unit, read * BLOCKS, data)));
    r.disk(disk).on_command(nullptr);
    return *commands < READS / 2;
}

TEST(CacheSettings, SwitchTheCacheWholeAndByVolumeAndOutlastARestart)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        rig r({.disks = 2, .data_blocks = 1024, .server = {.kind = kind}});
        EXPECT_EQ(host::sense_cache().settings.disable_flag, 1);
        EXPECT_THROW(host::set_cache(), host::management_error) << "there is no record to keep it in";
        host::create_volume({.drives = {0}});
        host::create_volume({.drives = {1}});

        const auto expect_cached = [&](bool first, bool second) {
            for (const bool restarted : {false, true}) {
                SCOPED_TRACE(restarted);
                if (restarted)
                    r.restart();
                const cache_status_reply cache = host::sense_cache();
                EXPECT_EQ(host::is_on(cache), first || second);
                EXPECT_EQ(cache.settings.mbytes_for_read_cache, first || second ? 32 : 0);
                EXPECT_EQ(cache.settings.mbytes_for_write_cache, 0);
                EXPECT_EQ(caching_page_flags(), first || second ? 0 : PAGE_8_READ_CACHE_DISABLED);
                EXPECT_EQ(is_read_ahead(r, 0, 0), first);
                EXPECT_EQ(is_read_ahead(r, 1, 1), second);
            }
        };
        host::set_cache({.on = false});
        expect_cached(false, false);
        host::set_cache({.uncached_units = u64{1} << 40 | 2});
        expect_cached(true, false);
        EXPECT_EQ(host::sense_cache().extended_cache_disabled_unit_map, u64{1} << 40 | 2);

        // A tool that knows only the short map.
        EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_CACHE, bytes_of(cache_settings{.uncached_units = 1}))));
        expect_cached(false, true);

        // What FLUSH_CACHE has turned off is on again after the next one, or a restart.
        host::flush_cache(true);
        EXPECT_TRUE(cache_is_off(2));
        EXPECT_EQ(caching_page_flags(), PAGE_8_READ_CACHE_DISABLED);
        EXPECT_FALSE(is_read_ahead(r, 1, 1));
        host::flush_cache();
        expect_cached(false, true);
    }
}

TEST(CacheSettings, ChangeUnderLoadWithoutAnOldOrLostBlock)
{
    for (u64 seed : seeds(4)) {
        const bool backed = seed % 2;
        volume_options options{.seed = seed};
        if (backed)
            options.server.cache_module = {SMALL_MODULE_BYTES};
        guarded_volume v(seed % 4 < 2 ? RAID5 : RAID10, options);
        v.start_load();
        for (unsigned round = 0; round < 12; round++) {
            v.hurry_load(1000);
            const u64 choice = v.pick(5);
            if (choice < 3)
                host::set_cache({.on = choice != 0, .uncached_units = choice == 1});
            else
                host::flush_cache(choice == 3);
            if (choice < 3) {
                EXPECT_EQ(host::is_on(host::sense_cache()), choice != 0);
            }
            v.run_load(25);
        }
        v.stop_load();
        EXPECT_TRUE(v.reads_back());
        v.boot();
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(CacheSettings, WhatIsRefusedChangesNothing)
{
    rig r({.disks = 1, .data_blocks = 1024});
    host::create_volume({.drives = {0}});
    host::set_cache({.uncached_units = 2, .cache_cfg_flags = 0x10, .more_cache_cfg_flags = 0x20});
    const bytes before = host::bmic_read(BMIC_SENSE_CACHE, sizeof(cache_status_reply)).data;
    const bytes record = stored_record(r.disk(0)).data;

    const auto with_map = [](u16 offset, u16 bits, u8 fill) {
        const cache_settings settings = {.uncached_map_offset = offset, .map_bits = bits, .settings_length = 32};
        bytes buffer(bytes_of(settings).begin(), bytes_of(settings).end());
        buffer.resize(40, fill);
        return buffer;
    };
    const auto plain = [](cache_settings settings) {
        return bytes(bytes_of(settings).begin(), bytes_of(settings).end());
    };
    const struct {
        bytes buffer;
        const char *reason;
        u8 type;
    } rows[] = {
        {bytes(8), "unsuccessful"},
        {bytes(31), "unsuccessful"},
        {with_map(33, 64, 0), "Offset to ECDU map is invalid"},
        {with_map(32, 72, 0), "Offset to ECDU map is invalid"},
        {with_map(0xFFFF, 0, 0), "Offset to ECDU map is invalid"},
        {with_map(32, 64, 0xFF), "Cache won't initialize"},
        {plain({.mbytes_for_read_cache = 1}), "Requested read size=1 MiB"},
        {plain({.mbytes_for_write_cache = 1}), "Requested write size=1 MiB"},
        {plain({.mbytes_for_read_cache = 33}), "Requested size=33 MiB, Maximum size=32 MiB"},
        {plain({.mbytes_for_read_cache = 0xFFFF, .mbytes_for_write_cache = 3}), "Requested size=65538 MiB"},
        {plain({.mbytes_for_write_cache = 16}), "batt count=0"},
        {plain({.disable_flag = 2}), "Disable flag = 0x02"},
        {plain({}), "Unknown cache type (1)", 1},
    };
    for (const auto &row : rows) {
        SCOPED_TRACE(row.reason);
        r.clear_log();
        EXPECT_FALSE(host::bmic_write(BMIC_SET_CACHE, row.buffer, {row.type}));
        EXPECT_TRUE(r.logged(row.reason));
        EXPECT_EQ(host::bmic_read(BMIC_SENSE_CACHE, sizeof(cache_status_reply)).data, before);
    }
    EXPECT_FALSE(host::bmic_read(BMIC_SENSE_CACHE, sizeof(cache_status_reply), {1}));
    EXPECT_TRUE(is_read_ahead(r, 0, 0));
    EXPECT_TRUE(stored_record(r.disk(0)).data == record);

    // The flags are taken only from a buffer that says it has them.
    for (const auto &[length, flags, more_flags] : {std::array<u8, 3>{27, 0x10, 0x20}, {28, 4, 0x20}, {32, 4, 8}}) {
        const cache_settings settings = {.cache_cfg_flags = 4, .settings_length = length, .more_cache_cfg_flags = 8};
        EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_CACHE, bytes_of(settings))));
        EXPECT_EQ(host::sense_cache().settings.cache_cfg_flags, flags);
        EXPECT_EQ(host::sense_cache().settings.more_cache_cfg_flags, more_flags);
    }
}

TEST(CacheSettings, AreRefusedWhileTheConfigurationCantBeSaved)
{
    travelling_disks disks;
    disks.start("ab");
    filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    disks->pull(1);
    ASSERT_TRUE(reaches_state(mirror.unit, VOL_DEGRADED));
    disks.start(".b", OTHER_NVRAM);
    mirror.refill(2);
    disks.start("ab");
    ASSERT_EQ(host::find_volume(mirror.unit)->state, VOL_WRONG_REPLACE);

    const bytes before = host::bmic_read(BMIC_SENSE_CACHE, sizeof(cache_status_reply)).data;
    for (const bool on : {true, false})
        EXPECT_THROW(host::set_cache({.on = on, .cache_cfg_flags = 0x10}), host::management_error);
    EXPECT_EQ(host::bmic_read(BMIC_SENSE_CACHE, sizeof(cache_status_reply)).data, before);
}

TEST(CacheSettings, TheSizesInARecordPutNoLineOutsideTheMemory)
{
    constexpr size_t TOTAL = 4608, READ_ONLY = 4610, WRITE = 4612, READ = 4614;
    rig r({.disks = 1, .data_blocks = 1024});
    const filled_volume volume({.drives = {0}});
    host::set_cache();

    // The total and the read-only size are right, so the start sees no reason to correct the others.
    for (const auto &[write_MiB, read_MiB] : {std::array<u16, 2>{0, 4000}, {16, 32}, {0xFFFF, 0xFFFF}, {0, 0}}) {
        r.unload();
        stored_record record(r.disk(0));
        ASSERT_EQ(record.get(TOTAL, 2), 32u);
        ASSERT_EQ(record.get(READ_ONLY, 2), 32u);
        record.set(WRITE, write_MiB, 2);
        record.set(READ, read_MiB, 2);
        record.seal();
        record.write_both_copies(r.disk(0));
        r.load();

        EXPECT_TRUE(is_read_ahead(r, 0, 0));
        EXPECT_TRUE(volume.is_whole());
        const std::string table = r.console("show cache_table lba=100000");
        EXPECT_TRUE(says(table, "read_cache_line indices    = 0x0 - 0x7FE"));
        EXPECT_TRUE(says(table, "available(cln)_write_lines = 0      (of 0)"));
    }
}

TEST(CacheSettings, WithoutCacheMemoryThereIsNothingToSwitchOn)
{
    rig r({.disks = 1, .data_blocks = 1024, .server = {.firmware = {.cache_memory_bytes = 0}}});
    const filled_volume volume({.drives = {0}});
    EXPECT_THROW(host::set_cache(), host::management_error);
    r.restart();
    host::flush_cache();
    EXPECT_EQ(host::sense_cache().total_memory_size, 0);
    EXPECT_EQ(caching_page_flags(), PAGE_8_READ_CACHE_DISABLED);
    EXPECT_TRUE(volume.is_whole());
    EXPECT_TRUE(says(r.console("show cache_table"), "total_cache_lines          = 0"));
    EXPECT_FALSE(says(r.console("show cache_check"), "Checking"));
}

TEST(CacheConsole, ShowsTheDirtyLines)
{
    backed_volume v;
    ASSERT_TRUE(v.write(96, 32));
    ASSERT_TRUE(v.write(650, 2));
    EXPECT_EQ(host::dirty_cache_lines(), 2u);

    const std::string summary = v.console("show cache");
    EXPECT_TRUE(says(summary, "DirtyQLength (total)             = 2"));
    EXPECT_TRUE(says(summary, "U00:     2        1      2        1  0x00000000060  0x00000000280"));

    const std::string table = v.console("show cache_table lba=651");
    EXPECT_TRUE(says(table, "BLOCK 0x28B SPECIFIED (tag 0x14)"));
    EXPECT_TRUE(says(table, "usage bit count[Dirty_]    = 2      (rl=0     , wl=2     )"));
    EXPECT_TRUE(says(table, " U00              280 00300000 00300000 "));
    EXPECT_FALSE(says(table, "FFFFFFFF FFFFFFFF"));
    EXPECT_TRUE(says(table, "Checking cache integrity... OK"));
    EXPECT_TRUE(says(v.console("show cache_table unit=1"), "tbl/usage/DQ  = 0 vs 0 vs 2"));
}

}  // namespace
}  // namespace tarvo::test
