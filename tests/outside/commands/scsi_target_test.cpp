// What the volumes and the controller answer to SCSI commands, to the byte.
#include <random>

#include "firmware/protocol/ciss.h"
#include "firmware/protocol/devices/scsi.h"
#include "host/management.h"
#include "platform/scsi.h"
#include "tests/support/rig.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {
namespace {

using host::CONTROLLER_LUN;
using host::raid_level;

constexpr u64 VOLUME_BLOCKS = 0x1000;

bytes operator+(bytes a, const bytes &b)
{
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

bytes text(std::string_view characters)
{
    return {characters.begin(), characters.end()};
}

bytes padded(bytes start, size_t length)
{
    start.resize(length);
    return start;
}

unsigned create(host::volume_request request)
{
    request.strip_blocks = 32;
    request.blocks = request.blocks ?: VOLUME_BLOCKS;
    const unsigned unit = host::create_volume(request);
    EXPECT_TRUE(ok(host::rescan()));
    return unit;
}

host::reply to_volume(unsigned unit, const bytes &cdb, size_t in_bytes = 0, const bytes &out = {})
{
    return host::ciss(host::volume_lun(unit), {cdb, in_bytes, out});
}

bytes inquiry(u8 evpd, u8 page, u8 allocation = 255)
{
    return {SCSI_INQUIRY, evpd, page, 0, allocation, 0};
}

bytes twelve(u8 opcode, u8 flags, u32 length)
{
    bytes cdb = padded({opcode, flags}, 12);
    store_be32(&cdb[6], length);
    return cdb;
}

bytes capacity_16(u8 allocation, u8 service_action = SCSI_SA_READ_CAPACITY_16)
{
    return padded({SCSI_SERVICE_ACTION_IN, service_action}, 13) + bytes{allocation, 0, 0};
}

bytes verify_10(u32 block, u16 count, u8 flags = 0)
{
    bytes cdb = padded({SCSI_VERIFY_10, flags}, 10);
    store_be32(&cdb[2], block);
    store_be16(&cdb[7], count);
    return cdb;
}

const bytes TEST_UNIT_READY(6);
const bytes READ_CAPACITY = padded({SCSI_READ_CAPACITY_10}, 10);
const bytes SYNCHRONIZE_CACHE = padded({SCSI_SYNCHRONIZE_CACHE_10}, 10);

struct exchange {
    host::lun_address lun;
    bytes cdb;
    size_t buffer_bytes;
    bytes expected;
};

// What the answer leaves of the buffer must be reported as a residual, or the data comes out too long.
void expect_answers(const std::vector<exchange> &exchanges)
{
    for (const exchange &it : exchanges) {
        SCOPED_TRACE(testing::PrintToString(it.cdb));
        const host::reply reply = host::ciss(it.lun, {it.cdb, it.buffer_bytes});
        EXPECT_TRUE(ok(reply));
        EXPECT_EQ(reply.data, it.expected);
    }
}

TEST(ScsiTarget, VolumesAndTheControllerIdentifyThemselves)
{
    rig r({.disks = 3, .traits = {.physical_sector_exponent = 3}});
    const auto geometry = [](config_buffer &buffer) {
        buffer.drive_parameter_table = {.cylinders_shuffled = 256, .heads = 2, .sectors_per_track = 8};
    };
    const auto volume =
        host::volume_lun(create({.level = raid_level::raid5, .drives = {0, 1, 2}, .unit = 5, .alter = geometry}));
    const bytes unique_id = [] {
        const bytes page = to_volume(5, inquiry(1, VPD_DEVICE_IDENTIFICATION), 255).data;
        return page.size() == 32 ? bytes(&page[8], &page[24]) : bytes(16);
    }();
    EXPECT_EQ(unique_id[0] >> 4, 6) << "not the format of a 16-byte NAA name";

    const bytes standard = bytes{0, 5, 0x12, 51, 0, 0, 2} + text("QV      LOGICAL VOLUME  3.02") + bytes(20);
    const bytes serial = text("               ") + bytes{0};
    expect_answers({
        {volume, inquiry(0, 0), 255, bytes{0} + standard},
        {volume, inquiry(0, 0, 36), 36, padded(bytes{0} + standard, 36)},
        {volume, inquiry(0, 0), 64, bytes{0} + standard},
        {volume, inquiry(1, 0x00), 255, {0, 0x00, 0, 8, 0x00, 0x80, 0x83, 0xB0, 0xB1, 0xC1, 0xC2, 0xC3}},
        {volume, inquiry(1, 0x80), 255, bytes{0, 0x80, 0, 16} + serial},
        {volume, inquiry(1, 0x83), 255, bytes{0, 0x83, 0, 28, 1, 3, 0, 16} + unique_id + bytes{1, 0, 0, 4, 5, 0, 0, 0}},
        {volume, inquiry(1, 0xB0), 255, padded({0, 0xB0, 0, 60, 0, 0, 0, 32, 0, 0, 0xFF, 0xFF, 0, 0, 0, 64}, 64)},
        {volume, inquiry(1, 0xB1), 255, padded({0, 0xB1, 0, 60}, 64)},
        {volume, inquiry(1, 0xC1), 255, {0, 0xC1, 0, 8, 1, 0, 2, 8, FT_RAID5, 0, 0, 0}},
        {volume, inquiry(1, 0xC2), 255, {0, 0xC2, 0, 4, 0, 0, 0, 0}},
        {volume, inquiry(1, 0xC3), 255, padded({0, 0xC3, 0, 8, code_of(VOL_OK)}, 12)},
        {volume, READ_CAPACITY, 8, {0, 0, 0x0F, 0xFF, 0, 0, 2, 0}},
        {volume, capacity_16(64), 64, padded({0, 0, 0, 0, 0, 0, 0x0F, 0xFF, 0, 0, 2, 0, 0, 3}, 32)},
        {volume, capacity_16(12), 12, {0, 0, 0, 0, 0, 0, 0x0F, 0xFF, 0, 0, 2, 0}},
        {volume, {SCSI_REQUEST_SENSE, 0, 0, 0, 18, 0}, 18, padded({0x70, 0, 0, 0, 0, 0, 0, 10}, 18)},

        {host::volume_lun(6), inquiry(1, 0x83), 255, bytes{0x20} + standard},
        {host::volume_lun(64), inquiry(0, 0), 255, bytes{0x7F} + standard},

        {CONTROLLER_LUN, inquiry(0, 0), 255,
         bytes{0x0C, 0, 5, 0x12, 51, 0, 0x10, 2} + padded(text("QV     "), 8) + padded(text("T48ax          "), 16) +
             padded(text("3.02A"), 24)},
        {CONTROLLER_LUN, inquiry(1, 0x00), 255, {0x0C, 0x00, 0, 3, 0x00, 0x80, 0x83}},
        {CONTROLLER_LUN, inquiry(1, 0x80), 255, bytes{0x0C, 0x80, 0, 16} + serial},
        {CONTROLLER_LUN, inquiry(1, 0x83), 255, bytes{0, 0x83, 0, 28, 2, 0, 0, 16} + serial + padded({1, 0, 0, 4}, 8)},
    });

    const bytes recovery = {0x01, 10, 0xC0, 1, 0, 0, 0, 0, 1, 0, 0, 0};
    const bytes format = padded({0x03, 22}, 10) + padded({0, 8, 2, 0}, 10) + padded({0xC0}, 4);
    const bytes cylinders = padded({0x04, 22, 0, 1, 0, 2, 0, 1, 0, 0, 1, 0}, 20) + bytes{0x3A, 0x98, 0, 0};
    const bytes caching = padded({0x08, 18, 1, 0, 0xFF, 0xFF, 0, 0, 0, 0x9F, 2, 0x7C}, 20);
    const bytes all =
        recovery + format + cylinders + caching + padded({0x0A, 10, 0, 0x10}, 12) + padded({0x1C, 10}, 12);
    const bytes descriptor = {0, 0, 0, 0, 0, 0, 2, 0};
    expect_answers({
        {volume, {SCSI_MODE_SENSE_6, 0, 0x00, 0, 255, 0}, 255, bytes{11, 0, 0, 8} + descriptor},
        {volume, {SCSI_MODE_SENSE_6, 0, 0x08, 0, 255, 0}, 255, bytes{31, 0, 0, 8} + descriptor + caching},
        {volume, {SCSI_MODE_SENSE_6, 8, 0x19, 1, 255, 0}, 255, {11, 0, 0, 0, 0x59, 1, 0, 4, 0, 6, 0, 0}},
        {volume, {SCSI_MODE_SENSE_6, 8, 0x44, 0, 255, 0}, 255, bytes{27, 0, 0, 0} + padded({0x04, 22}, 24)},
        {volume, {SCSI_MODE_SENSE_6, 8, 0xBF, 0, 20, 0}, 255, padded(bytes{107, 0, 0, 0} + all, 20)},
        {volume,
         {SCSI_MODE_SENSE_10, 0x10, 0x3F, 0, 0, 0, 0, 1, 0, 0},
         256,
         bytes{0, 126, 0, 0, 1, 0, 0, 16} + bytes(8) + descriptor + all},
    });
}

TEST(ScsiTarget, ACapacityBeyond32BitsSendsTheHostToTheLongerCommand)
{
    constexpr u64 BLOCKS = u64{1} << 33;
    rig r({.disks = 2, .data_blocks = BLOCKS / 2 + 4096});
    const auto volume = host::volume_lun(create({.drives = {0, 1}, .blocks = BLOCKS}));
    expect_answers({
        {volume, READ_CAPACITY, 8, {0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 2, 0}},
        {volume, capacity_16(8), 8, {0, 0, 0, 1, 0xFF, 0xFF, 0xFF, 0xFF}},
    });
}

TEST(ScsiTarget, ARefusedCommandSaysWhy)
{
    rig r({.disks = 1});
    const auto volume = host::volume_lun(create({.drives = {0}})), unused = host::volume_lun(9);
    constexpr u32 GOOD = 0, UNKNOWN_COMMAND = 0x052000, OUT_OF_RANGE = 0x052100, BAD_FIELD = 0x052400,
                  NO_UNIT = 0x052500;
    const struct {
        host::lun_address lun;
        bytes cdb;
        u32 sense;
    } cases[] = {
        {volume, TEST_UNIT_READY, GOOD},
        {volume, {SCSI_RESERVE, 0, 0, 0, 0, 0}, GOOD},
        {volume, {SCSI_START_STOP_UNIT, 0, 0, 0, 0, 0}, GOOD},
        {volume, {SCSI_PREVENT_REMOVAL, 0, 0, 0, 1, 0}, GOOD},
        {volume, verify_10(VOLUME_BLOCKS, 0), GOOD},
        {volume, verify_10(VOLUME_BLOCKS - 1, 1), GOOD},
        {volume, verify_10(VOLUME_BLOCKS - 1, 2), OUT_OF_RANGE},
        {volume, bytes{SCSI_VERIFY_16, 0} + bytes(8, 0xFF) + bytes{0, 0, 0, 2, 0, 0}, OUT_OF_RANGE},
        {volume, verify_10(0, 1, 0x20), BAD_FIELD},
        {volume, padded({SCSI_SYNCHRONIZE_CACHE_16}, 16), UNKNOWN_COMMAND},
        {volume, padded({SCSI_MODE_SELECT_6}, 6), UNKNOWN_COMMAND},
        {volume, padded({0x7E}, 16), UNKNOWN_COMMAND},
        {volume, inquiry(0, 0x80), BAD_FIELD},
        {volume, inquiry(1, 0x89), BAD_FIELD},
        {volume, padded({SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 1}, 10), BAD_FIELD},
        {volume, capacity_16(32, 0x11), BAD_FIELD},
        {volume, {SCSI_MODE_SENSE_6, 0, 0x1A, 0, 255, 0}, BAD_FIELD},
        {volume, {SCSI_MODE_SENSE_6, 0, 0xC8, 0, 255, 0}, 0x053900},
        {volume, twelve(SCSI_MAINTENANCE_IN, 0x0A, 72), BAD_FIELD},
        {unused, TEST_UNIT_READY, NO_UNIT},
        {unused, READ_CAPACITY, NO_UNIT},
        {unused, SYNCHRONIZE_CACHE, NO_UNIT},
        {unused, verify_10(0, 1), 0x056800},
        {host::volume_lun(200), READ_CAPACITY, NO_UNIT},
        {CONTROLLER_LUN, {SCSI_START_STOP_UNIT, 0, 0, 0, 1, 0}, GOOD},
        {CONTROLLER_LUN, READ_CAPACITY, UNKNOWN_COMMAND},
        {CONTROLLER_LUN, SYNCHRONIZE_CACHE, UNKNOWN_COMMAND},
        {CONTROLLER_LUN, verify_10(0, 1), UNKNOWN_COMMAND},
        {CONTROLLER_LUN, {SCSI_MODE_SENSE_6, 0, 0x3F, 0, 255, 0}, UNKNOWN_COMMAND},
        {CONTROLLER_LUN, inquiry(1, 0xB0), BAD_FIELD},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(testing::PrintToString(it.cdb));
        const host::reply reply = host::ciss(it.lun, {it.cdb, 255});
        EXPECT_EQ(reply.sense_code(), it.sense);
        if (it.sense == GOOD) {
            EXPECT_TRUE(ok(reply));
            continue;
        }
        EXPECT_EQ(reply.status, SCSI_STATUS_CHECK_CONDITION);
        EXPECT_EQ(reply.sense,
                  padded({0x70, 0, u8(it.sense >> 16), 0, 0, 0, 0, 10, 0, 0, 0, 0, u8(it.sense >> 8)}, 18));
    }

    EXPECT_EQ(host::ciss(CONTROLLER_LUN, {twelve(SCSI_CISS_REPORT_PHYSICAL_LUNS, 4, 64), 64}).command_status,
              CMD_INVALID);
}

// Mostly zeros, so that a fair share gets past the first check of its handler.
bytes random_cdb(std::mt19937_64 &random)
{
    constexpr u8 opcodes[] = {SCSI_INQUIRY,
                              SCSI_REQUEST_SENSE,
                              SCSI_READ_CAPACITY_10,
                              SCSI_SERVICE_ACTION_IN,
                              SCSI_MODE_SENSE_6,
                              SCSI_MODE_SENSE_10,
                              SCSI_MAINTENANCE_IN,
                              SCSI_MAINTENANCE_OUT,
                              SCSI_VERIFY_6,
                              SCSI_VERIFY_10,
                              SCSI_VERIFY_12,
                              SCSI_VERIFY_16,
                              SCSI_REPORT_LUNS,
                              SCSI_TEST_UNIT_READY,
                              SCSI_WRITE_SAME_16,
                              SCSI_SYNCHRONIZE_CACHE_10,
                              SCSI_CISS_REPORT_LOGICAL_LUNS,
                              SCSI_CISS_REPORT_PHYSICAL_LUNS};
    constexpr u8 telling[] = {1, 2, 3, 5, 6, 8, 0x10, 0x3F, 0x44, 0x80, 0x83, 0xC3, 0xFF};

    bytes cdb(16);
    for (u8 &byte : cdb)
        byte = random() % 3 ? 0 : telling[random() % count_of(telling)];
    cdb[0] = opcodes[random() % count_of(opcodes)];
    return cdb;
}

TEST(ScsiTarget, ACommandThatDisagreesWithItsBufferHarmsNothing)
{
    for (u64 seed : seeds(1)) {
        rig r({.disks = 3, .seed = seed});
        const unsigned unit = create({.level = raid_level::raid5, .drives = {0, 1, 2}});
        const bytes data = random_blocks(VOLUME_BLOCKS, seed);
        ASSERT_TRUE(ok(host::write_blocks(unit, 0, data)));

        const host::lun_address luns[] = {host::volume_lun(unit), CONTROLLER_LUN, host::volume_lun(63),
                                          host::volume_lun(64), host::volume_lun(255)};
        constexpr size_t lengths[] = {0, 1, 7, 36, 255, 513, 5000};
        std::mt19937_64 random(seed);
        for (unsigned i = 0; i < 2000; i++) {
            const size_t length = lengths[random() % count_of(lengths)];
            host::command command = {random_cdb(random), length};
            if (random() % 4 == 0)
                command = {command.cdb, 0, bytes(length, 0x5A)};

            const host::reply reply =
                i % 2 ? host::scsi(unit, command) : host::ciss(luns[random() % count_of(luns)], command);
            SCOPED_TRACE(testing::PrintToString(command.cdb) + " with a buffer of " + std::to_string(length));
            const bool invalid = reply.command_status == CMD_INVALID || reply.host_byte == DID_NO_CONNECT;
            ASSERT_TRUE(reply || reply.sense_code() != 0 || invalid) << reply.error;
            ASSERT_LE(reply.residual, length);
        }
        EXPECT_TRUE(volume_holds(unit, 0, data));
    }
}

TEST(ScsiTarget, AFailedVolumeTellsEachCommandInItsOwnWay)
{
    rig r({.disks = 2});
    const unsigned unit = create({.drives = {0, 1}});
    r.pull(1);
    ASSERT_TRUE(eventually([&] { return !to_volume(unit, TEST_UNIT_READY); }));

    EXPECT_EQ(to_volume(unit, TEST_UNIT_READY).sense_code(), 0x023E01u);
    EXPECT_EQ(to_volume(unit, {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, 512).sense_code(), 0x043E01u);
    EXPECT_EQ(to_volume(unit, verify_10(0, 1)).sense_code(), 0x043E01u);
    EXPECT_EQ(to_volume(unit, inquiry(0, 0, 1), 1).data, bytes{0x20});
    EXPECT_EQ(to_volume(unit, inquiry(1, 0xC3, 5), 5).data, (bytes{0, 0xC3, 0, 8, code_of(VOL_FAILED)}));
}

TEST(ScsiTarget, TheDeviceIdentifierIsKeptWithTheVolume)
{
    rig r({.disks = 1});
    const unsigned unit = create({.drives = {0}});
    const bytes set = twelve(SCSI_MAINTENANCE_OUT, SCSI_SA_SET_DEVICE_IDENTIFIER, 68);
    EXPECT_TRUE(ok(to_volume(unit, set, 0, bytes(68, 'x'))));

    EXPECT_TRUE(ok(to_volume(unit, set, 0, padded(bytes{0x11, 0x22, 0x33, 0x44} + text("label"), 68))));
    const bytes too_short = twelve(SCSI_MAINTENANCE_OUT, SCSI_SA_SET_DEVICE_IDENTIFIER, 67);
    EXPECT_EQ(to_volume(unit, too_short, 0, bytes(67)).sense_code(), 0x052400u);
    r.restart();
    expect_answers({{host::volume_lun(unit), twelve(SCSI_MAINTENANCE_IN, SCSI_SA_REPORT_DEVICE_IDENTIFIER, 200), 200,
                     padded(bytes{0, 0, 0, 68, 0x44, 0x33, 0x22, 0x11} + text("label"), 72)}});
}

// Another task is in the middle of a slow save. The command must not end with that one, but with a save of its own.
TEST(ScsiTarget, TheDeviceIdentifierIsOnTheDisksWhenItsCommandEnds)
{
    rig r({.disks = 2});
    const unsigned unit = create({.level = raid_level::raid1, .drives = {0, 1}});
    std::atomic<bool> saving = false;
    r.disk(0).on_command([&](const machine::ata_command &command) {
        saving = saving || command.is_write();
        return machine::fault{.delay_ns = command.is_write() ? NS_PER_SECOND : 0};
    });
    r.pull(1);
    ASSERT_TRUE(eventually([&] { return saving.load(); }));

    const bytes set = twelve(SCSI_MAINTENANCE_OUT, SCSI_SA_SET_DEVICE_IDENTIFIER, 68);
    EXPECT_TRUE(ok(to_volume(unit, set, 0, padded(bytes(4) + text("label"), 68))));
    r.restart(false);
    r.disk(0).on_command({});
    r.load();
    EXPECT_STREQ(host::identify_unit(unit).volume_label, "label");
}

TEST(ScsiTarget, VolumesAreListedWithTheBootVolumesFirst)
{
    rig r({.disks = 1});
    expect_answers({{CONTROLLER_LUN, twelve(SCSI_REPORT_LUNS, 0, 64), 64, bytes(8)}});
    for (unsigned unit = 0; unit < 5; unit++)
        create({.drives = {0}, .blocks = 1024, .alter = [&](config_buffer &buffer) {
                    buffer.bios_disable = unit == 2 ? BIOS_HIDDEN_LUN : bios_disable_bits{};
                }});

    const auto unique_id = [](unsigned unit) {
        const bytes page = padded(to_volume(unit, inquiry(1, VPD_DEVICE_IDENTIFICATION), 255).data, 24);
        return bytes(page.begin() + 8, page.end());
    };
    const auto boot_from = [&](const char *which, unsigned unit) {
        char line[80];
        const bytes id = unique_id(unit);
        snprintf(line, sizeof(line), "local_nvram %s_boot_vol_id %016lx%016lx", which, load_be64(&id[0]),
                 load_be64(&id[8]));
        r.console(line);
    };
    boot_from("pri", 3);
    boot_from("sec", 1);

    bytes plain = padded({0, 0, 0, 32}, 8), extended = padded({0, 0, 0, 96, 0x11}, 8);
    for (u8 unit : {3, 1, 0, 4}) {
        plain = plain + padded({unit, 0, 0, 0x40}, 8);
        extended = extended + padded({unit, 0, 0, 0x40}, 8) + unique_id(unit);
    }
    expect_answers({
        {CONTROLLER_LUN, twelve(SCSI_REPORT_LUNS, 0, 512), 512, plain},
        {CONTROLLER_LUN, twelve(SCSI_REPORT_LUNS, 0, 16), 16, padded(plain, 16)},
        {CONTROLLER_LUN, twelve(SCSI_CISS_REPORT_LOGICAL_LUNS, 0x03, 512), 512, plain},
        {CONTROLLER_LUN, twelve(SCSI_CISS_REPORT_LOGICAL_LUNS, 0x11, 512), 512, extended},
    });
}

TEST(ScsiTarget, DisksAreListedMaskedInEveryForm)
{
    rig r({.disks = 3});
    create({.drives = {2}});
    r.pull(1);
    const auto report = [](u8 flags) {
        return host::ciss(CONTROLLER_LUN, {twelve(SCSI_CISS_REPORT_PHYSICAL_LUNS, flags, 1024), 1024}).data;
    };
    const auto address = [](u8 device, u8 lun = 0, u8 path = 0) { return bytes{0, 0, 0, 0xC0, lun, path, device, 1}; };
    ASSERT_TRUE(eventually([&] { return report(0).size() == 24; }));
    EXPECT_EQ(report(0), padded({0, 0, 0, 16}, 8) + address(0) + address(2));

    const bytes details = report(2);
    ASSERT_EQ(details.size(), 56u);
    const auto part = [&](size_t at, size_t length) { return bytes(&details[at], &details[at] + length); };
    EXPECT_EQ(part(0, 16), padded({0, 0, 0, 48, 2}, 8) + address(0));
    EXPECT_EQ(part(24, 2), (bytes{1, 6})) << "a SATA disk that no volume uses";
    EXPECT_EQ(part(48, 2), (bytes{1, 2})) << "a member";
    EXPECT_EQ(report(1), padded({0, 0, 0, 48, 1}, 8) + padded(address(0), 16) + part(16, 8) + padded(address(2), 16) +
                             part(40, 8));

    // The topology begins with the place of the controller's own enclosure processor.
    EXPECT_EQ(report(0x0B), padded({0, 0, 0, 24, 0x0B}, 8) + address(27) + address(0) + address(2, 2));
    EXPECT_EQ(report(3).size(), 8 + 3 * 24u);

    const std::string shown = r.console("show report_physical_luns 2");
    EXPECT_NE(shown.find("[M]    bay 03: D002"), shown.npos) << shown;
    EXPECT_NE(shown.find("buflen:56"), shown.npos) << shown;
}

TEST(ScsiTarget, StoppingTheControllerLeavesItSafeToSwitchOff)
{
    rig r({.disks = 1});
    const unsigned unit = create({.drives = {0}});
    r.console("local_nvram pri_boot_vol_id 00112233445566778899aabbccddeeff");
    EXPECT_TRUE(ok(host::ciss(CONTROLLER_LUN, {{SCSI_START_STOP_UNIT, 0, 0, 0, 0, 0}})));
    EXPECT_TRUE(r.logged("Shut-Down cmd rcvd for controller LUN"));
    r.restart();
    EXPECT_FALSE(r.logged("Local NVRAM not accessible"));
    EXPECT_NE(r.console("local_nvram sec_boot_vol_id").find("= 00112233"), std::string::npos);
    EXPECT_TRUE(ok(to_volume(unit, TEST_UNIT_READY)));
}

// ---- VERIFY

constexpr u8 COMPARE_ALL = 0x02, COMPARE_WITH_ONE_BLOCK = 0x06;
constexpr u32 MISCOMPARE = 0x0E1D00, UNREADABLE = 0x031100, RECOVERED = 0x011800;

TEST(ScsiVerify, ComparesWhatTheDrivesHold)
{
    rig r({.disks = 3});
    const unsigned unit = create({.level = raid_level::raid5, .drives = {0, 1, 2}});
    bytes data = random_blocks(100, 1), one = random_blocks(1, 2);
    ASSERT_TRUE(ok(host::write_blocks(unit, 10, data)));
    ASSERT_TRUE(ok(host::write_blocks(unit, 200, one + one + one)));

    EXPECT_TRUE(ok(to_volume(unit, verify_10(10, 100, COMPARE_ALL), 0, data)));
    data[77 * 512 + 3] ^= 1;
    EXPECT_EQ(to_volume(unit, verify_10(10, 100, COMPARE_ALL), 0, data).sense_code(), MISCOMPARE);
    EXPECT_TRUE(ok(to_volume(unit, verify_10(200, 3, COMPARE_WITH_ONE_BLOCK), 0, one)));
    EXPECT_EQ(to_volume(unit, verify_10(200, 4, COMPARE_WITH_ONE_BLOCK), 0, one).sense_code(), MISCOMPARE);
    EXPECT_TRUE(ok(to_volume(unit, {SCSI_VERIFY_6, 0, 0, 10, 100, 0})));
}

TEST(ScsiVerify, ABadBlockIsReportedAndHoldsNothingElseUp)
{
    for (u64 seed : seeds(3)) {
        rig r({.disks = 1, .seed = seed});
        const unsigned unit = create({.drives = {0}});
        const bytes data = random_blocks(64, seed);
        r.disk(0).damage(host::find_volume(unit)->offset + 300);

        thread writer("writer", [&] {
            for (int i = 0; i < 5; i++)
                EXPECT_TRUE(ok(host::write_blocks(unit, 200, data)));
        });
        EXPECT_EQ(to_volume(unit, verify_10(230, 100)).sense_code(), UNREADABLE);
        EXPECT_TRUE(ok(to_volume(unit, verify_10(200, 100))));
        writer.join();
        EXPECT_TRUE(volume_holds(unit, 200, data));
    }
}

// VERIFY sleeps in the task that the others need for their retries.
TEST(ScsiVerify, RunsBesideOtherCommandsWhileADriveIsLost)
{
    for (u64 seed : seeds(4)) {
        rig r({.disks = 4, .seed = seed});
        volume_model volume(r, {.level = seed % 2 ? raid_level::raid5 : raid_level::raid1,
                                .drives = {0, 1, 2, 3},
                                .strip_blocks = 16,
                                .blocks = 384});
        volume.fill();

        std::atomic<unsigned> commands{0};
        r.disk(1).on_command([&](const machine::ata_command &) {
            if (++commands == 10 + seed % 30)
                r.pull(1);
            return machine::fault{};
        });
        thread others("others", [&] { volume.run({.seed = seed, .commands = 60, .longest = 40}); });
        for (u32 i = 0; i < 30; i++) {
            const host::reply reply = to_volume(volume.unit(), verify_10(i * 10, 80));
            EXPECT_TRUE(reply || reply.sense_code() == RECOVERED) << reply.error;
        }
        others.join();
        EXPECT_EQ(r.server().device(1), nullptr);
        volume.read_all();
    }
}

// A strip that has to be regenerated comes out wrong if it is read between the data and the parity of a write.
TEST(ScsiVerify, ARegeneratedStripIsNotDisturbedByWritesToItsRow)
{
    for (u64 seed : seeds(2)) {
        rig r({.disks = 3, .seed = seed});
        const unsigned unit = create({.level = raid_level::raid5, .drives = {0, 1, 2}});
        const bytes strip = random_blocks(32, seed);
        ASSERT_TRUE(ok(host::write_blocks(unit, 0, strip + strip)));
        r.pull(0);
        ASSERT_TRUE(eventually([&] { return host::find_volume(unit)->state == VOL_DEGRADED; }));

        std::atomic<bool> done{false};
        thread writer("writer", [&] {
            for (u64 i = 0; !done; i++)
                EXPECT_TRUE(ok(host::write_blocks(unit, 32, random_blocks(32, 100 + i))));
        });
        for (int i = 0; i < 100; i++) {
            const host::reply reply = to_volume(unit, verify_10(0, 32, COMPARE_ALL), 0, strip);
            EXPECT_EQ(reply.sense_code(), RECOVERED) << reply.error;
        }
        done = true;
        writer.join();
    }
}

TEST(ScsiVerify, ARecoveredBlockDoesNotHideADifferenceBehindIt)
{
    rig r({.disks = 2});
    const unsigned unit = create({.level = raid_level::raid1, .drives = {0, 1}});
    const bytes one = random_blocks(1, 1);
    ASSERT_TRUE(ok(host::write_blocks(unit, 0, one + one + one)));

    // Whichever copy is read first fails, once.
    const u64 first = host::find_volume(unit)->offset;
    std::atomic<bool> armed;
    for (unsigned disk : {0, 1})
        r.disk(disk).on_command([&](const machine::ata_command &command) {
            const bool fails =
                command.is_read() && command.lba == first && command.blocks() == 1 && armed.exchange(false);
            return machine::fault{fails ? machine::fault::unreadable : machine::fault::none};
        });

    armed = true;
    EXPECT_EQ(to_volume(unit, verify_10(0, 4, COMPARE_WITH_ONE_BLOCK), 0, one).sense_code(), MISCOMPARE);
    EXPECT_FALSE(armed);
}

}  // namespace
}  // namespace tarvo::test
