// Commands of the host that go to a physical disk.
#include "firmware/protocol/ciss.h"
#include "tests/support/drive_queries.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

host::reply ask(const bytes &cdb, size_t in_bytes, host::lun_address lun = host::drive_lun(3))
{
    return host::ciss(lun, {.cdb = cdb, .in_bytes = in_bytes});
}

std::string text_at(const bytes &data, size_t offset, size_t length)
{
    return data.size() < offset + length ? "(too short)" : std::string(&data[offset], &data[offset] + length);
}

// A BMIC read or write of unit 0x80 + drive.
host::reply direct(unsigned drive, u32 block, const bytes &out, size_t in_bytes = 0, u16 blocks_too_many = 0)
{
    host::command command{.cdb = {u8(in_bytes ? SCSI_BMIC_DATA_IN : SCSI_BMIC_DATA_OUT), u8(0x80 + drive), 0, 0, 0, 0,
                                  u8(in_bytes ? BMIC_READ : BMIC_WRITE), 0, 0, 0},
                          .in_bytes = in_bytes,
                          .out = out};
    store_be32(&command.cdb[2], block);
    store_be16(&command.cdb[7], u16((in_bytes + out.size()) / 512 + blocks_too_many));
    return host::ciss(host::CONTROLLER_LUN, command);
}

TEST(PassThrough, ADiskAnswersForItself)
{
    rig r({.disks = 4, .data_blocks = 1024});
    machine::disk &disk = r.disk(3);

    const host::reply standard = ask({SCSI_INQUIRY, 0, 0, 0, 96, 0}, 96);
    EXPECT_EQ(standard.data.size(), 36u);
    EXPECT_EQ(text_at(standard.data, 8, 28), "ATA     TARVO IMAGE DISKTV01");
    EXPECT_EQ(ask({SCSI_INQUIRY, 1, 0x00, 0, 255, 0}, 255).data, (bytes{0, 0, 0, 4, 0, 0x80, 0x83, 0x89}));
    EXPECT_EQ(text_at(ask({SCSI_INQUIRY, 1, 0x80, 0, 255, 0}, 255).data, 4, 10), disk.serial_number());
    EXPECT_EQ(ask({SCSI_INQUIRY, 1, 0x83, 0, 255, 0}, 255).data.size(), 32u);
    EXPECT_EQ(text_at(ask({SCSI_INQUIRY, 1, 0x89, 4, 0, 0}, 1024).data, 16, 7), "AHCI VX");

    EXPECT_EQ(ask({SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, 8).as<be32>(), disk.blocks() - 1);
    EXPECT_EQ(ask({SCSI_SERVICE_ACTION_IN, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 32, 0, 0}, 32).as<be64>(),
              disk.blocks() - 1);

    bytes caching = ask({SCSI_MODE_SENSE_6, 0, MODE_PAGE_CACHING, 0, 32, 0}, 32).data;
    ASSERT_EQ(caching.size(), 32u);
    EXPECT_EQ(caching[14], 0);
    caching[0] = 0;
    caching[14] = 0x04;
    EXPECT_TRUE(ok(host::ciss(host::drive_lun(3), {.cdb = {SCSI_MODE_SELECT_6, 0x10, 0, 0, 32, 0}, .out = caching})));
    EXPECT_TRUE(disk.write_cache_enabled());

    // A short buffer gets the beginning of the whole answer.
    const bytes whole = ask({SCSI_MODE_SENSE_6, 0, MODE_PAGE_CACHING, 0, 32, 0}, 32).data;
    for (const u8 length : {4, 20})
        EXPECT_EQ(ask({SCSI_MODE_SENSE_6, 0, MODE_PAGE_CACHING, 0, length, 0}, length).data,
                  bytes(whole.begin(), whole.begin() + length));
    const host::reply capacity = ask({SCSI_SERVICE_ACTION_IN, 0x10, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 12, 0, 0}, 12);
    EXPECT_TRUE(ok(capacity));
    EXPECT_EQ(capacity.as<be64>(), disk.blocks() - 1);

    disk.predict_failure(true);
    EXPECT_EQ(ask({SCSI_LOG_SENSE, 0, 0x6F, 0, 0, 0, 0, 0, 24, 0}, 24).data.at(8), ASC_FAILURE_PREDICTED);

    // IDENTIFY DEVICE, whose texts have their characters swapped in pairs.
    EXPECT_EQ(text_at(ask({0x85, 0x08, 0x0E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0xEC, 0}, 512).data, 20, 10),
              "ESIRLA0130");
    EXPECT_EQ(text_at(ask({0xA1, 0x08, 0x0E, 0, 1, 0, 0, 0, 0, 0xEC, 0, 0}, 512).data, 54, 4), "ATVR");
}

TEST(PassThrough, BlocksMoveBothWaysAndAnErrorOfTheDiskComesBackAsItsOwn)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const bytes data = random_blocks(600, 1);

    EXPECT_TRUE(ok(host::ciss(host::drive_lun(3), {.cdb = {SCSI_WRITE_10, 0, 0, 0, 0, 7, 0, 2, 88, 0}, .out = data})));
    EXPECT_TRUE(same_blocks(r.disk(3).peek(7, 600), data));
    EXPECT_TRUE(same_blocks(ask({SCSI_READ_10, 0, 0, 0, 0, 7, 0, 2, 88, 0}, data.size()).data, data));

    r.disk(3).damage(9);
    const host::reply unreadable = ask({SCSI_READ_10, 0, 0, 0, 0, 7, 0, 0, 4, 0}, 2048);
    EXPECT_EQ(unreadable.sense_code() >> 8, 0x0311u);
    EXPECT_EQ(ask({SCSI_INQUIRY, 1, 0x55, 0, 255, 0}, 255).sense_code(), 0x052400u);

    // The command is the host's own affair: nothing is repaired, and the disk stays.
    EXPECT_TRUE(r.disk(3).is_damaged(9));
    EXPECT_TRUE(host::identify_drive(3));
}

TEST(PassThrough, AMemberWhoseCacheTheHostHasSwitchedOnIsFlushedWithItsVolume)
{
    constexpr u8 PIO_IN = 0x08, ENABLE_WRITE_CACHE = 0x02, SET_FEATURES = machine::ata::SET_FEATURES;
    const host::command ways[] = {
        {{SCSI_MODE_SELECT_6, 0x10, 0, 0, 32, 0}},
        {{SCSI_ATA_PASS_THROUGH_12, PIO_IN, 0x0E, ENABLE_WRITE_CACHE, 1, 0, 0, 0, 0, SET_FEATURES, 0, 0}, 512},
        {{SCSI_ATA_PASS_THROUGH_16, PIO_IN, 0x0E, 0, ENABLE_WRITE_CACHE, 0, 1, 0, 0, 0, 0, 0, 0, 0, SET_FEATURES, 0},
         512},
    };
    for (host::command way : ways) {
        SCOPED_TRACE(testing::PrintToString(way.cdb));
        rig r({.disks = 4, .data_blocks = 1024});
        filled_volume volume({.drives = {3}});
        if (way.cdb[0] == SCSI_MODE_SELECT_6) {
            way.out = ask({SCSI_MODE_SENSE_6, 0, MODE_PAGE_CACHING, 0, 32, 0}, 32).data;
            way.out.at(0) = 0;
            way.out.at(14) = 0x04;
        }

        host::ciss(host::drive_lun(3), way);
        EXPECT_TRUE(r.disk(3).write_cache_enabled());
        volume.refill(2);
        EXPECT_TRUE(same_blocks(r.disk(3).peek_what_is_flushed(0, 384), volume.data));
    }
}

TEST(PassThrough, AbsentDrivesForgedAddressesAndBadLengthsAreRefused)
{
    rig r({.disks = 5, .data_blocks = 1024});
    r.pull(4);
    ASSERT_TRUE(eventually([] { return !host::identify_drive(4); }));
    const bytes inquiry{SCSI_INQUIRY, 0, 0, 0, 36, 0};

    for (const unsigned absent : {4, 5, 28, 29, 31})
        EXPECT_EQ(ask(inquiry, 36, host::drive_lun(absent)).sense_code(), 0x052500u) << absent;

    const host::lun_address forged[] = {
        host::drive_lun(32),
        host::drive_lun(3 + 256),
        {1, 0, 0, 0xC0, 0, 0, 3, 1},
        {0, 0, 0, 0xC1, 0, 0, 3, 1},
        {0, 0, 0, 0xC0, 0, 0, 3, 0x41},
        {0, 0, 0, 0xC0, 0, 0x81, 3, 1},  // a path that it doesn't have
        {0, 0, 0, 0xC0, 0, 0x87, 3, 1},
    };
    for (const host::lun_address &lun : forged)
        EXPECT_FALSE(ask(inquiry, 36, lun)) << testing::PrintToString(lun);
    EXPECT_TRUE(ok(ask(inquiry, 36, {0, 0, 0, 0, 0, 0x80, 3, 1})));

    const bytes before = r.disk(3).peek(0, 8);
    const host::command wrong_lengths[] = {
        {.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 8, 0}, .in_bytes = 512},
        {.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 8, 0}},
        {.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, .in_bytes = 511},
        {.cdb = {SCSI_WRITE_10, 0, 0, 0, 0, 0, 0, 0, 8, 0}, .out = random_blocks(1, 2)},
        {.cdb = {SCSI_READ_CAPACITY_10, 0, 0, 0, 0, 0, 0, 0, 0, 0}, .in_bytes = 4},
        {.cdb = {SCSI_MODE_SELECT_6, 0x10, 0, 0, 32, 0}, .out = bytes(4)},
        {.cdb = {SCSI_VERIFY_10, VERIFY_COMPARE_ALL, 0, 0, 0, 0, 0, 0, 1, 0}, .out = random_blocks(1, 2)},
    };
    for (const host::command &command : wrong_lengths)
        EXPECT_FALSE(host::ciss(host::drive_lun(3), command)) << testing::PrintToString(command.cdb);
    EXPECT_TRUE(same_blocks(r.disk(3).peek(0, 8), before));
    EXPECT_TRUE(ok(ask({SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 8, 0}, 4096)));
}

TEST(PassThrough, DirectAccessReachesOnlyDrivesThatNoVolumeUses)
{
    rig r({.disks = 3, .data_blocks = 1024});
    const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
    const bytes data = random_blocks(600, 3);  // in several pieces

    EXPECT_TRUE(ok(direct(2, 100, data)));
    EXPECT_TRUE(same_blocks(r.disk(2).peek(100, 600), data));
    EXPECT_TRUE(same_blocks(direct(2, 100, {}, data.size()).data, data));
    EXPECT_FALSE(direct(2, u32(r.disk(2).blocks()), {}, 512));

    EXPECT_FALSE(direct(2, 100, random_blocks(4, 4), 0, 1));
    EXPECT_FALSE(direct(2, 100, {}, 512, 1));
    EXPECT_TRUE(same_blocks(r.disk(2).peek(100, 600), data));

    for (const unsigned refused : {0, 3, 31, 32, 127})
        EXPECT_FALSE(direct(refused, 0, data)) << refused;
    EXPECT_TRUE(volume.is_whole());
}

TEST(PassThrough, AResetOfAMemberCostsItsVolumeNothing)
{
    rig r({.disks = 2, .data_blocks = 1024});
    filled_volume volume({.level = host::raid_level::raid0, .drives = {0, 1}});

    EXPECT_TRUE(ok(host::bmic_write(BMIC_RESET_DEVICE, bytes{0, 1, 0, 0})));
    EXPECT_TRUE(r.logged("PALResetDevice: D001"));
    volume.refill(2);
    EXPECT_TRUE(volume.is_whole());

    for (const bytes &nobody : {bytes{0, 2, 0, 0}, bytes{0, 31, 0, 0}, bytes{0, 1, 1, 0}})
        EXPECT_FALSE(host::bmic_write(BMIC_RESET_DEVICE, nobody));
}

TEST(PassThrough, ALostCommandWithoutALimitHoldsUpNothingElseForLong)
{
    for (const unsigned drive : {3, 0}) {
        SCOPED_TRACE(drive);
        rig r({.disks = 4, .data_blocks = 1024});
        filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        msleep(5000);  // the save that follows has asked every drive whether it is ready

        std::atomic<unsigned> left = 1;
        r.disk(drive).on_command([&](const machine::ata_command &) {
            return machine::fault{.kind = left && left-- ? machine::fault::lost : machine::fault::none};
        });
        const thread tool("tool", [=] {
            pass_through(command_for(host::drive_lun(drive), {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}));
        });
        ASSERT_TRUE(eventually([&] { return left == 0; }));
        msleep(1000);

        const thread server("server", [&] {
            EXPECT_TRUE(ok(host::flush_volume(0)));
            EXPECT_EQ(send_message(host::volume_lun(0), {CISS_MSG_RESET, CISS_RESET_LUN}).CommandStatus, CMD_SUCCESS);
            volume.refill(2);
            EXPECT_EQ(host::create_volume({.drives = {2}}), 1u);
        });
        EXPECT_TRUE(eventually([&] { return server.finished(); }, 60));
        EXPECT_TRUE(volume.is_whole());
        r.pull(drive);
    }
}

TEST(PassThrough, ALostCommandComesBackSoonAfterItsLimit)
{
    for (const unsigned drive : {3, 0}) {
        SCOPED_TRACE(drive);
        rig r({.disks = 4, .data_blocks = 1024});
        const filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        msleep(5000);  // the save that follows has asked every drive whether it is ready

        std::atomic<unsigned> left = 1;
        r.disk(drive).on_command([&](const machine::ata_command &) {
            return machine::fault{.kind = left && left-- ? machine::fault::lost : machine::fault::none};
        });
        passthru_command command = command_for(host::drive_lun(drive), {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0});
        command.Timeout = 10;
        const u64 start = clock_ns();
        EXPECT_EQ(pass_through(command).CommandStatus, CMD_TIMEOUT);
        EXPECT_LT(clock_ns() - start, 30 * NS_PER_SECOND);
        EXPECT_TRUE(volume.is_whole());
    }
}

TEST(PassThrough, ALongEraseOfAnUnusedDriveNeitherHoldsUpARebuildNorIsEndedByTheControllersQueries)
{
    for (const u16 rotation_rate : {7200, 1}) {
        SCOPED_TRACE(rotation_rate);
        rig r({.disks = 3, .data_blocks = 1024, .traits = {.rotation_rate = rotation_rate}});
        filled_volume volume({.level = host::raid_level::raid1, .drives = {0, 1}});
        msleep(5000);

        std::atomic<unsigned> left = 1;
        r.disk(2).on_command([&](const machine::ata_command &) {
            return machine::fault{.delay_ns = left && left-- ? 900 * NS_PER_SECOND : 0};
        });
        const thread tool("tool", [] {
            constexpr u8 PIO_IN = 0x08, IDENTIFY = 0xEC;  // in place of an erase
            const bytes cdb{SCSI_ATA_PASS_THROUGH_16, PIO_IN, 0x0E, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, IDENTIFY, 0};
            bytes data(512);
            EXPECT_EQ(pass_through(command_for(host::drive_lun(2), cdb, CISS_XFER_READ), data).CommandStatus,
                      CMD_SUCCESS);
        });
        msleep(400'000);
        r.disk(0).on_command([](const machine::ata_command &command) {
            return machine::fault{.kind = command.is_write() ? machine::fault::abort : machine::fault::none};
        });
        volume.refill(2);
        EXPECT_TRUE(reaches_state(0, VOL_DEGRADED));
        r.pull(0);
        r.plug(0, r.new_disk());
        EXPECT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_FALSE(tool.finished());
    }
}

}  // namespace
}  // namespace tarvo::test
