// What the firmware makes of a host's commands: the forms of reads and writes, and the answers to those it refuses.
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/scsi.h"
#include "tests/support/driver_calls.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::volume_lun;

bytes transfer_cdb(u8 opcode, u64 block, u32 count, u8 flags = 0)
{
    bytes cdb(opcode < 0x20 ? 6 : opcode < 0x80 ? 10 : opcode < 0xA0 ? 16 : 12);
    cdb[0] = opcode;
    cdb[1] = flags;
    switch (cdb.size()) {
    case 6:
        return store_be24(&cdb[1], block), cdb[4] = count, cdb;
    case 10:
        return store_be32(&cdb[2], block), store_be16(&cdb[7], count), cdb;
    case 12:
        return store_be32(&cdb[2], block), store_be32(&cdb[6], count), cdb;
    default:
        return store_be64(&cdb[2], block), store_be32(&cdb[10], count), cdb;
    }
}

bytes bmic_cdb(u8 form, u8 opcode, u8 unit = 0, u32 block = 0, u16 count = 0)
{
    bytes cdb = cdb_10(form, block, count);
    cdb[1] = unit;
    cdb[6] = opcode;
    return cdb;
}

TEST(CommandIntake, EveryFormOfReadAndWriteReachesTheBlocksThatItNames)
{
    rig r({.disks = 1, .data_blocks = 0x21000});
    const unsigned unit = visible_volume({.drives = {0}});
    constexpr u8 FUA = 0x08;
    constexpr u32 BLOCK = 0x10203, COUNT = 256;
    const struct {
        host::lun_address lun;
        bytes read, write;
    } forms[] = {
        {volume_lun(unit), transfer_cdb(SCSI_READ_6, BLOCK, 0), transfer_cdb(SCSI_WRITE_6, BLOCK | 0xE00000, 0)},
        {volume_lun(unit), transfer_cdb(SCSI_READ_10, BLOCK, COUNT), transfer_cdb(SCSI_WRITE_10, BLOCK, COUNT, FUA)},
        {volume_lun(unit), transfer_cdb(SCSI_READ_12, BLOCK, COUNT), transfer_cdb(SCSI_WRITE_12, BLOCK, COUNT)},
        {volume_lun(unit), transfer_cdb(SCSI_READ_16, BLOCK, COUNT), transfer_cdb(SCSI_WRITE_16, BLOCK, COUNT)},
        {{},
         bmic_cdb(CISS_BMIC_READ, BMIC_READ, unit, BLOCK, COUNT),
         bmic_cdb(CISS_BMIC_WRITE, BMIC_WRITE_TO_MEDIA, unit, BLOCK, COUNT)},
    };
    for (const auto &form : forms) {
        const bytes data = random_blocks(COUNT, form.read[0]);
        EXPECT_TRUE(ok(host::ciss(form.lun, {form.write, 0, data})));
        EXPECT_TRUE(same_blocks(r.disk(0).peek(host::find_volume(unit)->offset + BLOCK, COUNT), data));
        EXPECT_TRUE(same_blocks(host::ciss(form.lun, {form.read, data.size()}).data, data));
    }
}

TEST(CommandIntake, RefusalsHaveTheStatusTheSenseAndTheFieldThatAHostExpects)
{
    rig r({.disks = 2});
    EXPECT_EQ(host::ciss(volume_lun(0), {transfer_cdb(SCSI_READ_10, 0, 1), 512}).sense_code(), 0x056800u);
    const unsigned unit = visible_volume({.drives = {0}});
    const u64 blocks = host::find_volume(unit)->blocks;
    const bytes spare_drive = r.disk(1).peek(0);

    constexpr u32 INVALID_OPCODE = 0x052000, OUT_OF_RANGE = 0x052100;
    const host::lun_address volume = volume_lun(unit), controller{};
    const struct {
        const char *what;
        host::lun_address lun;
        bytes cdb;
        size_t bytes_of_data;
        u16 status;
        u32 detail;  // the sense code, or the offset of the field
        u8 type = CISS_TYPE_COMMAND;
    } commands[] = {
        {"the last block", volume, transfer_cdb(SCSI_WRITE_16, blocks - 1, 1), 512, CMD_SUCCESS, 0},
        {"one beyond", volume, transfer_cdb(SCSI_WRITE_16, blocks - 1, 2), 1024, CMD_TARGET_STATUS, OUT_OF_RANGE},
        {"a range that wraps", volume, transfer_cdb(SCSI_WRITE_16, ~u64{0}, 2), 1024, CMD_TARGET_STATUS, OUT_OF_RANGE},
        {"no blocks", volume, transfer_cdb(SCSI_WRITE_10, 0, 0), 0, CMD_TARGET_STATUS, OUT_OF_RANGE},
        {"a short buffer", volume, transfer_cdb(SCSI_WRITE_10, 0, 2), 1023, CMD_INVALID, 52},
        {"a size that wraps", volume, transfer_cdb(SCSI_WRITE_16, 0, 0x800001), 512, CMD_INVALID, 52},
        {"a long buffer", volume, transfer_cdb(SCSI_WRITE_10, 0, 1), 1024, CMD_SUCCESS, 0},
        {"a write without a range", volume, {CISS_BMIC_EXT_WRITE, BMIC_WRITE}, 512, CMD_TARGET_STATUS, OUT_OF_RANGE},
        {"unit 64", volume_lun(64), transfer_cdb(SCSI_WRITE_10, 0, 1), 512, CMD_TARGET_STATUS, INVALID_OPCODE},
        {"a drive as a volume", volume_lun(0x81), transfer_cdb(SCSI_WRITE_10, 0, 1), 512, CMD_TARGET_STATUS,
         INVALID_OPCODE},
        {"a write to the controller", controller, transfer_cdb(SCSI_WRITE_10, 0, 1), 512, CMD_TARGET_STATUS,
         INVALID_OPCODE},
        {"an unserved address", {0, 0, 1}, {SCSI_TEST_UNIT_READY}, 0, CMD_TARGET_STATUS, INVALID_OPCODE},
        {"a volume above 255", {0, 1, 0, 0x40}, {SCSI_TEST_UNIT_READY}, 0, CMD_INVALID, 12},
        {"an unknown type", controller, {SCSI_TEST_UNIT_READY}, 0, CMD_INVALID, 21, 2},
        {"an unknown opcode", controller, bmic_cdb(CISS_BMIC_READ, 0x0F), 512, CMD_TARGET_STATUS, INVALID_OPCODE},
        {"a name without a command", controller, bmic_cdb(CISS_BMIC_READ, 0xFE), 512, CMD_TARGET_STATUS,
         INVALID_OPCODE},
        {"an unknown extended opcode", controller, {CISS_BMIC_EXT_READ, 0x50}, 512, CMD_TARGET_STATUS, INVALID_OPCODE},
        {"a bad unit", controller, bmic_cdb(CISS_BMIC_READ, BMIC_ID_CTLR, 64), 512, CMD_INVALID, 25},
        {"no buffer", controller, bmic_cdb(CISS_BMIC_READ, BMIC_ID_CTLR), 0, CMD_INVALID, 52},
        {"a buffer of one byte", controller, bmic_cdb(CISS_BMIC_READ, BMIC_ID_CTLR, 0, 0, 512), 1, CMD_SUCCESS, 0},
        {"no buffer needed", controller, bmic_cdb(CISS_BMIC_READ, BMIC_NO_OP), 0, CMD_SUCCESS, 0},
        {"a buffer that is not exact", controller, bmic_cdb(CISS_BMIC_WRITE, BMIC_WRITE, 0, 0, 1), 1024, CMD_INVALID,
         52},
        {"a message as a command", controller, bmic_cdb(CISS_BMIC_READ, BMIC_MESSAGE_REQ), 0, CMD_INVALID, 0},
        {"a bad flush flag", controller, bmic_cdb(CISS_BMIC_WRITE, BMIC_FLUSH_CACHE), 1, CMD_INVALID, 0},
    };
    for (const auto &it : commands) {
        SCOPED_TRACE(it.what);
        bytes data(it.bytes_of_data, 0x5A);
        const passthru_error_info answer =
            pass_through(command_for(it.lun, it.cdb, data.empty() ? CISS_XFER_NONE : CISS_XFER_BOTH, it.type), data);
        EXPECT_EQ(answer.CommandStatus, it.status);

        // One command record serves all these commands, and must keep nothing of the one before.
        const u32 sense = answer.SenseData[2] << 16 | answer.SenseData[12] << 8 | answer.SenseData[13];
        EXPECT_EQ(sense, it.status == CMD_TARGET_STATUS ? it.detail : 0);
        EXPECT_EQ(answer.ScsiStatus, it.status == CMD_TARGET_STATUS ? SCSI_STATUS_CHECK_CONDITION : 0);
        if (it.status == CMD_INVALID) {
            EXPECT_EQ(answer.MoreErrorInfo.invalid.offset, it.detail);
        }
    }
    EXPECT_EQ(r.disk(1).peek(0), spare_drive);

    // The mid-layer gets the same answers in its own terms.
    EXPECT_EQ(host::scsi(unit, {transfer_cdb(SCSI_READ_16, blocks, 1), 512}).sense_code(), OUT_OF_RANGE);
    EXPECT_EQ(host::scsi(unit, {transfer_cdb(SCSI_READ_10, 0, 2), 512}).host_byte, DID_NO_CONNECT);
    r.disk(0).damage(host::find_volume(unit)->offset + 9);
    EXPECT_EQ(host::scsi(unit, {transfer_cdb(SCSI_READ_10, 9, 1), 512}).sense_code(), 0x031100u);
}

TEST(CommandIntake, OneThatLiesAboutItsDirectionMovesNothing)
{
    rig r({.disks = 2});
    const unsigned unit = visible_volume({.drives = {0}});
    const bytes data = random_blocks(1, 1), read = transfer_cdb(SCSI_READ_10, 0, 1),
                write = transfer_cdb(SCSI_WRITE_10, 0, 1);
    ASSERT_TRUE(ok(host::write_blocks(unit, 0, data)));
    ASSERT_TRUE(ok(host::ciss(host::drive_lun(1), {write, 0, data})));

    const passthru_command lies[] = {
        command_for(volume_lun(unit), write, CISS_XFER_READ),
        command_for(volume_lun(unit), write, CISS_XFER_NONE),
        command_for(volume_lun(unit), read, CISS_XFER_WRITE),
        command_for(host::drive_lun(1), read, CISS_XFER_WRITE),
        command_for(volume_lun(unit), {SCSI_INQUIRY, 0, 0, 0, 96, 0}, CISS_XFER_WRITE),
        command_for({}, bmic_cdb(CISS_BMIC_READ, BMIC_ID_CTLR, 0, 0, 512), CISS_XFER_WRITE),
        command_for({}, bmic_cdb(CISS_BMIC_READ, BMIC_WRITE, unit, 0, 1), CISS_XFER_READ),
        command_for(host::drive_lun(1), write, CISS_XFER_READ),
    };
    for (const passthru_command &lie : lies) {
        bytes buffer(data.size());
        const passthru_error_info answer = pass_through(lie, buffer);
        EXPECT_EQ(answer.CommandStatus, CMD_INVALID) << &lie - lies;
        EXPECT_EQ(answer.MoreErrorInfo.invalid.offset, 21) << &lie - lies;
    }
    EXPECT_FALSE(host::scsi(unit, {write, data.size()}));
    EXPECT_TRUE(volume_holds(unit, 0, data));
    EXPECT_TRUE(same_blocks(r.disk(1).peek(0), data));
}

// Each of these would do harm with a buffer of zeros.
TEST(CommandIntake, ACommandThatTakesDataIsRefusedWithoutAllOfIt)
{
    rig r({.disks = 4});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    const label_unit_request label{.volume_label = "photos"};
    ASSERT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label))));
    const bytes block = random_blocks(1, 1);
    r.disk(3).poke(0, block);

    const host::lun_address volume = volume_lun(mirror.unit), controller{}, disk = host::drive_lun(3);
    const struct {
        const char *what;
        host::lun_address lun;
        bytes cdb;
        size_t takes;
    } commands[] = {
        {"a configuration", controller, bmic_cdb(CISS_BMIC_READ, BMIC_SET_CONFIG, 0, 0, 372), 372},
        {"a label", controller, bmic_cdb(CISS_BMIC_WRITE, BMIC_LABEL_UNIT, 0, 0, 68), 68},
        {"the drive to fail", volume, {CISS_BMIC_EXT_READ, BMIC_FAIL_DRIVE}, 1},
        {"the device to reset", volume, {CISS_BMIC_EXT_READ, BMIC_RESET_DEVICE}, 4},
        {"an identifier", volume, {SCSI_MAINTENANCE_OUT, SCSI_SA_SET_DEVICE_IDENTIFIER, 0, 0, 0, 0, 0, 0, 0, 68}, 68},
        {"blocks to compare", volume, transfer_cdb(SCSI_VERIFY_16, 0, 2, VERIFY_COMPARE_ALL), 1024},
        {"one block to compare", volume, transfer_cdb(SCSI_VERIFY_10, 0, 8, VERIFY_COMPARE_WITH_ONE_BLOCK), 512},
        {"an ATA write", disk, {SCSI_ATA_PASS_THROUGH_12, 0x0A, 0x06, 0, 1, 0, 0, 0, 0x40, 0x35, 0, 0}, 512},
        {"microcode", disk, {SCSI_WRITE_BUFFER, 0x05, 0, 0, 0, 0, 0, 4, 0, 0}, 1024},
    };
    for (const auto &it : commands) {
        SCOPED_TRACE(it.what);
        const auto refused_at = [&](u8 direction, size_t length) {
            bytes buffer(length);
            const passthru_error_info answer = pass_through(command_for(it.lun, it.cdb, direction), buffer);
            return answer.CommandStatus == CMD_INVALID ? answer.MoreErrorInfo.invalid.offset : -1;
        };
        EXPECT_EQ(refused_at(CISS_XFER_READ, it.takes), offsetof(CommandList_struct, TypeAttrDir));
        EXPECT_EQ(refused_at(CISS_XFER_NONE, 0), offsetof(CommandList_struct, SgList));
        if (it.takes > 1) {
            EXPECT_EQ(refused_at(CISS_XFER_WRITE, it.takes - 2), offsetof(CommandList_struct, SgList));
        }
    }
    EXPECT_FALSE(host::scsi(mirror.unit, {{CISS_BMIC_EXT_READ, BMIC_SET_CONFIG}, 512}));

    ASSERT_TRUE(mirror.is_whole());
    EXPECT_STREQ(host::identify_unit(mirror.unit).volume_label, "photos");
    EXPECT_TRUE(same_blocks(r.disk(3).peek(0), block));
}

}  // namespace
}  // namespace tarvo::test
