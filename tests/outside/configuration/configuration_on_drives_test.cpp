// The configuration record on the drives: its stored form, and what the load makes of copies that are not in order.
#include <random>

#include "firmware/bkgnd/discovery/load_config.h"
#include "tests/support/filled_volume.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using record = stored_record;

TEST(StoredRecord, HasItsFieldsInTheirPlacesAndByteOrder)
{
    rig r({.disks = 7, .data_blocks = 4096});
    host::create_volume({.level = raid5,
                         .drives = {2, 0, 1},
                         .strip_blocks = 64,
                         .blocks = 2048,
                         .spares = {3},
                         .unit = 1,
                         .offset = 0x108,
                         .alter = [](config_buffer &buffer) {
                             buffer.configuration_signature = 0x11223344;
                             buffer.operating_system = 0x5566;
                             buffer.drive_parameter_table.write_precomp_shuffled = 0x7788;
                         }});
    r.unload();

    const record first(r.disk(0));
    const size_t cfg = record::cfg(1);
    const struct {
        const char *name;
        size_t offset;
        unsigned width;
        u64 value;
    } fields[] = {
        {"CRC", 4, 4, first.computed_crc()},
        {"signature", 8, 8, 0x515656585F524953},
        {"version", 16, 2, 28},
        {"valid length", 24, 4, 32840},
        {"queue depth, trend count", 4212, 4, 0xFFFF0032},
        {"monitor delay", 4218, 2, 60},
        {"surface delay", 4228, 4, 30},
        {"firmware version", 4240, 2, 302},
        {"latency setting (little-endian), scan limit", 4248, 3, 0x010004},
        {"events, next event", 8224, 4, 0x00010001},
        {"class of the first event", 8228, 2, 5},
        {"its unit and old state", 8236, 8, 0x0000000100000002},
        {"serial number of drive 2", 16416 + 2 * 28, 4, 0x53455249},
        {"flags of the spare", 16416 + 3 * 28 + 23, 1, 0x0D},
        {"configuration signature", 24612, 4, 0x11223344},
        {"units, drives, last unit", 24620, 3, 0x010401},
        {"state of unit 0", record::cfg(0) + 4, 1, 2},
        {"drive rule, state, distribution", cfg + 3, 3, 0x030002},
        {"drives, data drives, level", cfg + 9, 3, 0x030203},
        {"members", cfg + 16, 3, 0x020001},
        {"spares", cfg + 144, 2, 0x0008},
        {"drive states", cfg + 176, 5, 0x0000000201},
        {"lower spare map, in place of the upper states", cfg + 304, 4, 0x00010203},
        {"operating system", cfg + 464, 2, 0x5566},
        {"strip", cfg + 468, 2, 64},
        {"blocks", cfg + 480, 8, 2048},
        {"blocks per row", cfg + 488, 4, 128},
        {"offset", cfg + 496, 8, 0x108},
        {"blocks per drive", cfg + 504, 8, 1024},
        {"bytes per group", cfg + 512, 4, 64 * 512},
        {"parameter table (little-endian)", cfg + 521, 2, 0x8877},
        {"scan position", cfg + 544, 8, 0x108},
        {"unit signature", cfg + 568, 4, 0x11223344},
        {"upper states, in place of the lower spare map", cfg + 612, 2, 0x0101},
        {"upper spare map", cfg + 740, 2, 0x8081},
        {"progress (little-endian)", cfg + 872, 2, 0x0801},
    };
    for (const auto &field : fields)
        EXPECT_EQ(first.get(field.offset, field.width), field.value) << field.name;

    for (unsigned disk = 0; disk < 4; disk++) {
        record expected = first;
        expected.set(record::DRIVE_ID, disk);
        EXPECT_TRUE(record(r.disk(disk)).data == expected.data) << "disk " << disk;
        EXPECT_TRUE(record(r.disk(disk), record::SECOND_COPY).data == expected.data) << "disk " << disk;
    }
    EXPECT_TRUE(record(r.disk(4)).is_blank());

    r.load();
    const filled_volume triple({.level = raid1_triple, .drives = {4, 5, 6}});
    r.reload();
    EXPECT_EQ(record(r.disk(0)).get(record::VERSION, 2), 130u);
    EXPECT_TRUE(triple.is_whole());
    EXPECT_EQ(host::sense_configuration(1).operating_system, 0x5566);
}

TEST(StoredRecord, AVolumeOfMoreThanTwoTebibytesComesBack)
{
    constexpr u64 BLOCKS = (u64{1} << 32) + 4096;
    rig r({.disks = 1, .data_blocks = BLOCKS});
    host::create_volume({.drives = {0}});
    const bytes data = random_blocks(8, 1);
    EXPECT_TRUE(ok(host::write_blocks(0, BLOCKS - 8, data)));

    r.reload();
    EXPECT_EQ(record(r.disk(0)).get(record::VERSION, 2), 48u);
    EXPECT_EQ(host::identify_unit(0).narrow_block_count, 0xFFFFFFFF);
    EXPECT_TRUE(volume_holds(0, BLOCKS - 8, data));
}

TEST(StoredRecord, ADamagedFirstCopyIsPassedOverForTheSecondAndMended)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume volume({.drives = {0, 1, 2, 3}});
    r.reload();  // this start saves the record once more, and those below don't
    r.unload();

    const std::pair<size_t, u8> damage[] = {
        {record::cfg(0) + 11, FT_RAID6}, {record::DRIVE_ID, 32}, {record::VALID_LENGTH + 2, 0}};
    for (unsigned disk = 0; disk < 3; disk++) {
        record copy(r.disk(disk));
        copy.set(damage[disk].first, damage[disk].second);
        copy.write(r.disk(disk), record::FIRST_COPY);
    }
    r.disk(3).damage(1024 + record::FIRST_COPY + 5);

    r.load();
    EXPECT_TRUE(volume.is_whole());

    for (unsigned disk = 0; disk < 4; disk++)
        r.disk(disk).damage(1024 + record::SECOND_COPY);
    r.reload();
    EXPECT_TRUE(volume.is_whole());
}

TEST(StoredRecord, ADriveThatCannotTakeItIsFailedAndTheOthersSaySo)
{
    for (u64 seed : seeds(2)) {
        rig r({.disks = 4, .data_blocks = 1024, .seed = seed});
        const filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
        r.disk(1).on_command([](const machine::ata_command &command) {
            return machine::fault{command.is_write() && command.lba >= 1024 ? machine::fault::abort
                                                                            : machine::fault::none};
        });
        const filled_volume single({.drives = {3}});
        EXPECT_EQ(host::find_volume(0)->failed_drives, std::vector<unsigned>{1});

        r.disk(1).on_command({});
        r.restart();
        EXPECT_TRUE(single.is_whole());
        EXPECT_TRUE(r.logged("D001[R]"));
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(parity.is_whole());
    }
}

TEST(StoredRecord, ACopyInTheOldPlaceIsReadOnceAndThenHidesNothing)
{
    rig r({.disks = 1, .data_blocks = 1024});
    const filled_volume first({.drives = {0}});
    r.unload();
    record copy(r.disk(0));
    copy.write(r.disk(0), record::OLD_PLACE, 84);
    std::ranges::fill(copy.data, 0);
    copy.write_both_copies(r.disk(0));

    r.load();
    const filled_volume second({.drives = {0}});
    r.reload();
    EXPECT_TRUE(first.is_whole());
    EXPECT_TRUE(second.is_whole());
}

TEST(StoredRecord, OneThatCannotBeServedIsReportedAndLeftAlone)
{
    rig r({.disks = 1, .data_blocks = 1024});
    host::create_volume({.drives = {0}});
    r.unload();
    const record good(r.disk(0));

    const struct {
        size_t offset;
        u8 value;
        u8 reported;
    } cases[] = {
        {record::VERSION + 1, 131, IMPORT_UNSUPPORTED_RECORD},
        {record::cfg(0) + 11, FT_RAID6, IMPORT_UNSUPPORTED_RECORD},
        {record::cfg(0) + 16, 32, IMPORT_BAD_DRIVE_INDEX | IMPORT_CONFIG_REJECTED},
        {record::cfg(0) + 10, 0, 0},
        {record::cfg(0) + 503, 1, 0},  // it would begin at block 1, and reach into the metadata area
        {record::UNIT_COUNT, 2, 0},
    };
    for (const auto &forged : cases) {
        record copy = good;
        copy.set(forged.offset, forged.value);
        copy.seal();
        copy.write_both_copies(r.disk(0));

        r.load();
        EXPECT_EQ(host::identify_controller().volume_count, 0u) << "offset " << forged.offset;
        EXPECT_EQ(host::identify_controller().import_errors, forged.reported) << "offset " << forged.offset;
        r.unload();
        EXPECT_TRUE(record(r.disk(0)).data == copy.data);
    }
}

void use_whatever_is_there()
{
    for (const auto &volume : host::list_volumes()) {
        bytes data(40 * machine::SECTOR_BYTES);
        std::ignore = host::read_blocks(volume.unit, 0, data);
        std::ignore = host::write_blocks(volume.unit, volume.blocks - std::min<u64>(volume.blocks, 40), data);
    }
    msleep(4000);
}

TEST(StoredRecord, ForgedOnesWithAGoodChecksumNeverCrashOrHangTheController)
{
    for (u64 seed : seeds(1)) {
        constexpr unsigned DISKS = 6;
        rig r({.disks = DISKS, .data_blocks = 1024, .seed = seed});
        host::create_volume({.level = raid5, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 256, .spares = {5}});
        host::create_volume({.level = raid1, .drives = {3, 4}, .strip_blocks = 16, .blocks = 256, .spares = {5}});
        host::create_volume({.level = raid0, .drives = {0, 1, 2}, .strip_blocks = 16, .blocks = 256});
        r.unload();
        const record good(r.disk(0));

        std::mt19937_64 random(seed);
        unsigned accepted = 0;
        for (unsigned round = 0; round < 30 && !HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << "round " << round);

            // The last disks may get another forgery, which makes them a foreign array.
            record copy = good;
            copy.forge(random);
            for (unsigned disk = 0; disk < DISKS; disk++) {
                if (disk == 3 && round % 3 == 0) {
                    copy.set(record::SIGNATURE, round, 4);
                    copy.forge(random);
                }
                copy.set(record::DRIVE_ID, round % 4 == 0 ? (disk + round) % DISKS : disk);
                copy.write_both_copies(r.disk(disk));
            }

            r.load();
            accepted += host::identify_controller().volume_count != 0;
            use_whatever_is_there();
            r.unload();
        }
        EXPECT_GT(accepted, 5u);
    }
}

}  // namespace
}  // namespace tarvo::test
