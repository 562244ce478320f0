// The parts of the SCSI target that no disk and no host driver of these boards brings into play.
#include "firmware/commands/scsi_targets/report_luns.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/commands/scsi_targets/volume_commands.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/records/volumes/unit_attention.h"
#include "host/management.h"
#include "tests/inside/started_board.h"

namespace tarvo::test {
namespace {

TEST(ScsiOpcodes, TellWhatTheirCommandsDo)
{
    // An address of 0 stands for a command without one, and fields left out of a row are zero.
    // Opcode 0x08 has room for just five address bits in its second byte, so 0xFF counts as 0x1F.
    // Opcode 0x35 carries address bytes too but is not treated as a transfer of blocks.
    const struct {
        bytes cdb;
        u8 length;
        xfer_flags transfer;
        bool must_reach_drive;
        u64 lba;
        u32 count;
    } cases[] = {
        {{0x08, 0xFF, 2, 3, 0, 0}, 6, SMGR_DATA_IN, false, 0x1F0203, 0},
        {{0x2A, 0, 1, 2, 3, 4, 0, 5, 6, 0}, 10, SMGR_DATA_OUT, true, 0x01020304, 0x0506},
        {{0xAF, 0, 1, 2, 3, 4, 5, 6, 7, 8}, 12, SMGR_DATA_OUT, false, 0x01020304, 0x05060708},
        {{0x88, 0, 1, 2, 3, 4, 5, 6, 7, 8, 0, 0, 1, 0}, 16, SMGR_DATA_IN, false, 0x0102030405060708, 256},
        {{0x35, 0, 1, 2, 3, 4, 0, 5, 6, 0}, 10, {}, false},
        {{0x53}, 10, SMGR_DATA_IN | SMGR_DATA_OUT, true},
        {{0xC3}, 16, SMGR_DATA_IN, false},
        {{0xC4}, 0, {}, true},
    };
    for (const auto &it : cases) {
        SCOPED_TRACE(int{it.cdb[0]});
        // Both start at 1 so that it shows whether they are set to zero for a command without an
        // address.
        u64 lba = 1;
        u32 count = 1;
        EXPECT_EQ(scsi_cdb_to_lba(it.cdb.data(), &lba, &count), it.lba != 0);
        EXPECT_EQ(std::pair(lba, count), std::pair(it.lba, it.count));
        EXPECT_EQ(scsi_opcode_to_CDB_length(it.cdb[0]), it.length);
        EXPECT_EQ(scsi_opcode_to_smgr_flags(it.cdb[0]), it.transfer);
        EXPECT_EQ(scsi_short_circuit_disable_opcode(it.cdb[0]), it.must_reach_drive);
    }
    EXPECT_EQ(scsi_ascii_to_opcode("inquiry"), SCSI_INQUIRY);
    // SCSI_OPCODE_COUNT is the answer when no opcode has the name. In the other direction, a
    // number beyond the opcodes gives an empty text.
    EXPECT_EQ(scsi_ascii_to_opcode(""), SCSI_OPCODE_COUNT);
    EXPECT_STREQ(scsi_opcode_to_ascii(300), "");
}

TEST(UnitAttention, IsReportedOnceAndNotToAnInquiry)
{
    in_own_process([] {
        rig r({.disks = 1});
        const unsigned unit = host::create_volume({.drives = {0}});
        const auto send = [&](u8 opcode) { return host::ciss(host::volume_lun(unit), {{opcode, 0, 0, 0, 0, 0}}); };
        // Creating the volume may have left conditions of its own, which have to go before the
        // first round counts them.
        ClearPendingUAconditions(unit);
        IoPathVars.unit_attentions_enabled = 1;

        // Each pair holds the pending conditions and the sense that reports them. The mask 0x1E
        // contains the bits of the other two rows yet has its own sense code, so one code is
        // chosen when several conditions are pending.
        for (const auto &[conditions, sense] : {std::pair{0x0Cu, 0x062800u}, {0x1Eu, 0x062903u}, {0x10u, 0x063F03u}}) {
            // Sets the conditions in two calls, 0x1E for example as 0x14 and 0x0A. The second call
            // must add to the first, and adding 0, as happens for 0x10, must not clear anything.
            SetPendingUAcondition(unit, conditions & 0x14);
            SetPendingUAcondition(unit, conditions & ~0x14);
            // Counts units, not conditions, so it is 1 even after two calls.
            EXPECT_EQ(IoPathVars.units_with_attention, 1u);
            EXPECT_TRUE(ok(send(SCSI_INQUIRY)));

            const host::reply reply = send(SCSI_TEST_UNIT_READY);
            ASSERT_EQ(reply.sense_code(), sense);
            // Although the sense code names one condition, the information bytes carry the whole
            // mask. Reporting it clears all of them, so the next command succeeds.
            EXPECT_EQ(load_le32(&reply.sense[3]), conditions);
            EXPECT_TRUE(ok(send(SCSI_TEST_UNIT_READY)));
            EXPECT_EQ(IoPathVars.units_with_attention, 0u);
        }
    });
}

TEST(SynchronizeCache, SucceedsOnlyIfTheDrivesHaveFlushed)
{
    for (bool flush_works : {true, false}) {
        in_own_process([&] {
            rig r({.disks = 2});

            // The setting needs a configuration to live in, and takes effect when that changes.
            host::create_volume({.drives = {0, 1}, .blocks = 1024});
            global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_WRITE_CACHE_ON;
            // Blocks 0 to 31 lie on the first disk and blocks 32 to 63 on the second, which is why
            // the check at the end compares the second half of the data.
            const unsigned unit = host::create_volume({.drives = {0, 1}, .strip_blocks = 32});
            ASSERT_TRUE(ok(host::rescan()));
            ASSERT_TRUE(r.disk(1).write_cache_enabled());
            msleep(1000);  // the first monitor pass flushes the disks too

            const bytes data = random_blocks(64, 1);
            ASSERT_TRUE(ok(host::write_blocks(unit, 0, data)));
            const u64 offset = host::find_volume(unit)->offset;
            std::atomic<bool> flush_seen = false;
            // Just one of the two disks refuses, and that must be enough to fail the flush of the
            // volume.
            r.disk(1).on_command([&](const machine::ata_command &command) {
                const bool flushes = command.opcode == machine::ata::FLUSH_CACHE_EXT;
                const bool fails = flushes && !flush_works;
                flush_seen = flush_seen || flushes;
                return machine::fault{fails ? machine::fault::abort : machine::fault::none};
            });
            EXPECT_EQ(bool(host::flush_volume(unit)), flush_works);
            // Success alone would not show that a flush command was ever sent to this disk.
            EXPECT_TRUE(flush_seen);

            // What was not flushed may have reached the disk or not.
            r.cut_power();
            EXPECT_TRUE(!flush_works || r.disk(1).peek(offset, 32) == part_of(data, 32 * 512, 32 * 512));
        });
    }
}

// During a hold a member may lose its power and stay a member.
TEST(HoldOfHotPlugEvents, IsRefusedWhileAMemberCannotEmptyItsCache)
{
    in_own_process([] {
        rig r({.disks = 1});
        host::create_volume({.drives = {0}, .blocks = 1024});
        global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_WRITE_CACHE_ON;
        // The second volume changes the configuration, which makes the flag set above take effect.
        host::create_volume({.drives = {0}});

        constexpr u8 HOT_PLUG_TOO = 1;
        const host::command hold{{SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}};
        // Emptying the cache takes two commands, the flush itself and the one that switches the
        // cache off. If either fails, the hold is refused and the cache stays on.
        for (const u8 failing : {machine::ata::FLUSH_CACHE_EXT, machine::ata::SET_FEATURES}) {
            r.disk(0).on_command([=](const machine::ata_command &command) {
                return machine::fault{command.opcode == failing ? machine::fault::abort : machine::fault::none};
            });
            EXPECT_FALSE(host::ciss({}, hold));
            EXPECT_TRUE(r.disk(0).write_cache_enabled());
        }
        r.disk(0).on_command({});
        // With both commands working the hold is granted, and the write cache is then off, so a
        // member that loses power during the hold has no unwritten data in it.
        EXPECT_TRUE(ok(host::ciss({}, hold)));
        EXPECT_FALSE(r.disk(0).write_cache_enabled());
    });
}

// One byte of each entry of a report.
bytes column(u8 flags, size_t entry_bytes, size_t byte, u32 room = 512)
{
    // The returned length includes the 8-byte header, behind which the entries follow. An empty
    // result means that the report has no entries.
    bytes reply(room), picked;
    const u32 length = fillout_report_physical_luns(reply.data(), room, flags);
    for (size_t entry = 8; entry < length; entry += entry_bytes)
        picked.push_back(reply[entry + byte]);
    return picked;
}

TEST(PhysicalLuns, ATapeIsListedWithEachPathAndLun)
{
    with_started_board([](rig &r, machine::companion &) {
        // The device tables belong to the running firmware. Interrupts stay off until the made-up
        // entry has been taken out again.
        interrupts_off lock;
        PALDeviceInfo &device = pal_device(4);
        device.DevPresStatus = 1;
        device.DeviceType = PAL_DEV_SAS;
        // Bits 0 and 2: the tape can be reached over two paths, and path 2 is the active one.
        device.PathPresentMap = 0x5;
        device.ActivePath = 2;
        device.Path[0].Handle = 0x10;
        device.Path[2].Handle = 0x12;
        drive_params[4].non_disk_device_present = 1;
        drive_params[4].inquiry_data.peripheral = SCSI_TYPE_TAPE;
        drive_params[4].lun_cnt = 2;
        IoPathVars.all_connectors_raid = 0;

        EXPECT_EQ(column(0, 8, 3), (bytes{0, 0, 0})) << "not masked";
        // The first two entries are LUN 0 over each path. LUN 1 is listed once, over the active
        // path, as its handle 0x12 shows in the longer report.
        EXPECT_EQ(column(0, 8, 4), (bytes{0, 0, 1}));
        EXPECT_EQ(column(0, 8, 5), (bytes{0x80, 0x82, 0}));
        // With flag 2 the active path comes before the other, while the short report goes by path
        // number.
        EXPECT_EQ(column(2, 24, 5), (bytes{0x82, 0x80, 0}));
        EXPECT_EQ(column(2, 24, 17), (bytes{7, 7, 7}));
        EXPECT_EQ(column(2, 24, 20), (bytes{0x12, 0x10, 0x12}));
        // 70 bytes hold the header and two entries of 24, 56 in all. A third would need 80 and is
        // left out whole.
        EXPECT_EQ(column(2, 24, 20, 70), (bytes{0x12, 0x10})) << "as many as fit";
        EXPECT_EQ(column(3, 24, 6), (bytes{27, 4, 4}));

        // The state alone takes the device out of the report, even though its other marks still
        // say that it is present.
        device.DevState = DEV_REMOVED;
        EXPECT_EQ(column(0, 8, 6), bytes{});
        // Clears the marks before the lock ends, so that the firmware never meets a tape that does
        // not exist.
        device.DevPresStatus = device.PathPresentMap = drive_params[4].non_disk_device_present = 0;
    });
}

TEST(PhysicalLuns, TheTopologyPutsDrivesBehindTheirExpander)
{
    with_started_board([](rig &r, machine::companion &) {
        constexpr u8 EXPANDER = 26, PROCESSOR = 25, FIRST_DRIVE = 12, SECOND_DRIVE = 11;
        interrupts_off lock;
        // Makes an entry look like a device attached through the expander and outside any box. A
        // SAS type is marked as a drive, the other types as non-disk devices.
        const auto attach = [](u8 index, pal_device_type type, u8 peripheral) {
            PALDeviceInfo &device = pal_device(index);
            device.DevPresStatus = device.PathPresentMap = 1;
            device.DeviceType = type;
            device.ActivePath = 0;
            device.Path[0].NumHops = 2;
            device.Path[0].ParentDevIndex = EXPANDER;
            drive_params[index].inquiry_data.peripheral = peripheral;
            drive_params[index].drive_present = type == PAL_DEV_SAS;
            drive_params[index].non_disk_device_present = type != PAL_DEV_SAS;
            drive_params[index].box_index = 255;
            drive_params[index].lun_cnt = 1;
        };
        attach(EXPANDER, PAL_DEV_EXP, SCSI_TYPE_UNKNOWN);
        attach(PROCESSOR, PAL_DEV_SES, SCSI_TYPE_ENCLOSURE);
        attach(FIRST_DRIVE, PAL_DEV_SAS, SCSI_TYPE_DISK);
        attach(SECOND_DRIVE, PAL_DEV_SAS, SCSI_TYPE_DISK);
        // The first phy leads to drive 12, the second to nothing and the third to drive 11.
        // Numbering the drives against the order of the phys lets the checks tell the two orders
        // apart.
        std::ranges::copy(std::array<u16, 3>{FIRST_DRIVE, PAL_ATTACHED_NOTHING, SECOND_DRIVE},
                          pal_device(EXPANDER).PhytoIndex);
        pal_device(EXPANDER).NumPhys = 3;
        // Extends the range of management devices to the processor at 25. The old end is kept and
        // put back below.
        const u32 end_index = PALMGR.MgmtDevEndIndex.exchange(PROCESSOR);

        // The topology names the expander, then its drives in the order of their phys, passing
        // over the empty one. The plain report below goes by index instead and gives 11, 12, 25,
        // 26.
        EXPECT_EQ(column(3, 24, 6), (bytes{27, EXPANDER, FIRST_DRIVE, SECOND_DRIVE, PROCESSOR}));
        EXPECT_EQ(column(3, 24, 18), (bytes{1, 3, 3, 3, 1}));
        EXPECT_EQ(column(2, 24, 6), (bytes{SECOND_DRIVE, FIRST_DRIVE, PROCESSOR, EXPANDER}));
        EXPECT_EQ(get_device_addressing_mode(PROCESSOR), 3) << "it is in no box";

        PALMGR.MgmtDevEndIndex = end_index;
        // Removes the four devices before interrupts are allowed again, as the firmware would
        // otherwise try to work with them.
        for (u8 index : {EXPANDER, PROCESSOR, FIRST_DRIVE, SECOND_DRIVE})
            pal_device(index).DevPresStatus = drive_params[index].drive_present =
                drive_params[index].non_disk_device_present = 0;
    });
}

}  // namespace
}  // namespace tarvo::test
