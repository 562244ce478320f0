// What a SATA disk is asked for each SCSI command, and what the firmware is answered.
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/drive_parms.h"
#include "machine/atapi_drive.h"
#include "tests/inside/drive_bench.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;

// A drive bench sends SCSI commands through the firmware to a simulated SATA disk, and the tests
// compare how each one ended, its sense data and its memory with what the disk holds or was asked.
// Hooks on the disk count or capture the ATA commands that arrive, or make them fail. Such a hook
// refers to locals of the test that are destroyed before the rig, so it is taken off at the end.
// The helpers below build CDBs and expected bytes by changing copies, which lets calls nest.
constexpr u32 INVALID = ending(IOP_SCSI_STATUS, SENSE_ILLEGAL_REQUEST, ASC_INVALID_FIELD_IN_CDB);
constexpr u32 UNREADABLE = ending(IOP_SCSI_STATUS, SENSE_MEDIUM_ERROR, ASC_UNRECOVERED_READ_ERROR);

bytes with(bytes cdb, size_t index, u8 value)
{
    // The CDB was passed by value, so the caller's own bytes stay as they are. An index past the
    // end throws.
    cdb.at(index) = value;
    return cdb;
}

bytes part(const bytes &whole, size_t first, size_t count)
{
    // Nothing checks the range here: first plus count must not exceed the size of the whole.
    return {whole.begin() + first, whole.begin() + first + count};
}

bytes text(std::string_view characters)
{
    return {characters.begin(), characters.end()};
}

bytes mode_page(u8 page, u8 flags)
{
    // Byte 3 announces a block descriptor of 8 bytes. With the header of 4 bytes before it, the
    // page starts at byte 12, and its flags are at byte 14.
    return with(with(with(bytes(32), 3, 8), 12, page), 14, flags);
}

TEST(ScsiToAta, WhatCannotBeTranslatedIsRefusedWithoutReachingTheDisk)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        std::atomic<unsigned> reached = 0;
        // The hook lets the command succeed and only counts it. It is installed after the rig has
        // loaded, so what the firmware asked the disk while starting isn't counted.
        r.disk(0).on_command([&](const ata_command &) { return reached++, fault{}; });

        // Some rows sit right at a limit. A count of 0x10001 is one more than the 65,536 blocks of
        // an ATA command. The microcode offset 0x000100 is 256 bytes, half a block. A mode page
        // cut at 14 bytes ends just before its flags. In the pass-throughs, byte 1 holds the
        // protocol shifted left by one, so 0x0C is DMA while 0x08 and 0x0A are PIO in and out.
        const struct {
            const char *what;
            bytes cdb;
            // A row without data of its own still gets a block of zeros, so that it isn't refused
            // merely for lacking a buffer. Only the row that tests this passes an empty one.
            bytes out = bytes(512);
        } commands[] = {
            {"no blocks, which ATA would take for 65,536", block_cdb(SCSI_WRITE_10, 1, 0)},
            {"too many blocks", block_cdb(SCSI_WRITE_16, 1, 0x10001)},
            {"a block beyond 48 bits", block_cdb(SCSI_WRITE_16, u64{1} << 48, 1)},
            {"FUA", with(block_cdb(SCSI_WRITE_10, 1, 1), 1, 0x08)},
            {"WRITE LONG with data", with(block_cdb(SCSI_WRITE_LONG_10, 1, 512), 1, 0xC0)},
            {"WRITE LONG of a physical block", with(block_cdb(SCSI_WRITE_LONG_10, 1, 0), 1, 0x60)},
            {"microcode at half a block", {SCSI_WRITE_BUFFER, 7, 0, 0, 1, 0, 0, 2, 0, 0}},
            {"deferred microcode that the disk lacks", {SCSI_WRITE_BUFFER, 0x0E, 0, 0, 0, 0, 0, 2, 0, 0}},
            {"a DMA pass-through", {SCSI_ATA_PASS_THROUGH_12, 0x0C, 0x0E, 0, 1, 0, 0, 0, 0, 0x25, 0, 0}},
            {"a queued write passed off as PIO", {SCSI_ATA_PASS_THROUGH_12, 0x0A, 0x06, 1, 0, 0, 0, 0, 0, 0x61, 0, 0}},
            {"a queued read passed off as PIO",
             {SCSI_ATA_PASS_THROUGH_16, 0x08, 0x0E, 0, 1, 0, 8, 0, 0, 0, 0, 0, 0, 0, 0x60, 0}},
            {"a queued command without data passed off as PIO",
             {SCSI_ATA_PASS_THROUGH_12, 0x08, 0x0E, 0, 1, 0, 0, 0, 0, 0x63, 0, 0}},
            {"a mode page cut short", {SCSI_MODE_SELECT_6, 0x10, 0, 0, 14, 0}, mode_page(MODE_PAGE_CACHING, 0)},
            {"a mode page without a buffer", {SCSI_MODE_SELECT_6, 0x10, 0, 0, 32, 0}, {}},
            {"a host's REQUEST SENSE", {SCSI_REQUEST_SENSE, 0, 0, 0, 18, 0}},
            {"an unknown opcode", block_cdb(SCSI_SANITIZE, 0, 0)},
        };
        for (const auto &command : commands) {
            const drive_command &sent = bench.run(0, command.cdb, 0, command.out);
            EXPECT_EQ(sent.ended, INVALID) << command.what;
            EXPECT_EQ(sent.sense[7], FIXED_SENSE_ADDITIONAL_LENGTH) << command.what;
        }

        const auto heap = heap_buffer(BLOCK_BYTES, MEM_NO_WAIT);
        const std::pair<const char *, drive_bench::preparation> lists[] = {
            {"an empty element", [](preq_struct &p) { p.physical_transfer.sg[0].length = 0; }},
            {"an odd length", [](preq_struct &p) { p.physical_transfer.sg[0].length = 511; }},
            {"no bus address", [&](preq_struct &p) { p.physical_transfer.sg[0].address = heap.address(); }},
            {"34 elements", [](preq_struct &p) { p.physical_transfer.sg_count = 34; }},
        };
        // Here the CDB is good and the scatter list is spoiled, so the request ends as not sent
        // and not with sense data from a SCSI status.
        for (const auto &[what, spoil] : lists)
            EXPECT_EQ(bench.run(0, block_cdb(SCSI_READ_10, 0, 1), 512, {}, spoil).ended, ending(IOP_NOT_SENT)) << what;
        // The count covers both loops, the refused CDBs as well as the spoiled lists.
        EXPECT_EQ(reached, 0u);
        r.disk(0).on_command({});
    });
}

TEST(ScsiToAta, ATransferFollowsAListOf33Elements)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        const bytes data = random_blocks(33, 1);
        const auto backwards = [](preq_struct &preq) {
            transfer_description &transfer = preq.physical_transfer;
            // The start is read before the loop, whose first round overwrites element 0.
            const u64 start = transfer.sg[0].address;
            transfer.sg_count = 33;
            for (u32 i = 0; i < 33; i++)
                transfer.sg[i] = {start + (32 - i) * BLOCK_BYTES, BLOCK_BYTES, 0};
        };
        EXPECT_EQ(bench.run(0, block_cdb(SCSI_WRITE_16, 100, 33), 0, data, backwards).ended, ENDED_WELL);
        // Element 0 points to the last block of the buffer, so disk block 100 holds the data from
        // offset 32 * 512 = 16,384 and block 132 holds those from offset 0.
        for (u32 i = 0; i < 33; i++)
            EXPECT_EQ(r.disk(0).peek(100 + i), part(data, (32 - i) * BLOCK_BYTES, BLOCK_BYTES)) << i;
    });
}

TEST(ScsiToAta, InquiryIsAnsweredFromTheIdentifyDataAndNeverBeyondTheBuffer)
{
    in_own_process([] {
        rig r({.disks = 1, .traits = {.model = "A MODEL WITH A LONG NAME", .firmware_revision = "REV.0042"}});
        drive_bench bench;
        const bytes inquiry = {SCSI_INQUIRY, 0, 0, 0, 96, 0};
        // The allocation length of 96 stays, so the size given to each run is what limits the
        // answer.
        const auto vpd = [&](u8 page) { return with(with(inquiry, 1, INQUIRY_EVPD), 2, page); };

        const drive_command &roomy = bench.run(0, inquiry, 96);
        // These are the vendor, product and revision fields of 8, 16 and 4 characters. The model
        // is cut after 16, and of the revision the last four characters are shown.
        EXPECT_EQ(part(roomy.data(), 8, 28), text("ATA     A MODEL WITH A L0042"));
        EXPECT_EQ(roomy.ended, ending(IOP_DATA_UNDERRUN));
        // The answer is 36 bytes long, which leaves 60 of the 96 untouched.
        EXPECT_EQ(roomy.residual, 60u);

        const drive_command &tight = bench.run(0, inquiry, 5);
        EXPECT_EQ(tight.ended, ending(IOP_DATA_OVERRUN));
        // The CDB still allows 96 bytes while the buffer has 5. The sixth byte keeps the fill
        // value 0xEE, which shows that nothing was written past the end.
        EXPECT_EQ(bytes(tight.memory.data(), tight.memory.data() + 6), (bytes{0, 0, 5, 2, 0x38, 0xEE}));

        const drive_command &none =
            bench.run(0, inquiry, 36, {}, [](preq_struct &p) { p.physical_transfer.sg_count = 0; });
        // With no elements in the list there is nowhere to put the answer, and the whole buffer
        // keeps its fill.
        EXPECT_EQ(none.data(), bytes(36, 0xEE));

        const std::string &serial = r.disk(0).serial_number();
        EXPECT_EQ(bench.run(0, vpd(0x00), 8).data(), (bytes{0, 0, 0, 4, 0x00, 0x80, 0x83, 0x89}));
        EXPECT_EQ(part(bench.run(0, vpd(0x80), 24).data(), 4, serial.size()), text(serial));

        // The last page holds the IDENTIFY data as they are, which a pass-through fetches too.
        const bytes identify =
            bench.run(0, {SCSI_ATA_PASS_THROUGH_12, 8, 0x0E, 0, 1, 0, 0, 0, 0, 0xEC, 0, 0}, 512).data();
        EXPECT_EQ(part(bench.run(0, vpd(0x89), 572).data(), 60, 512), identify);
        // After the page header of 4 bytes comes one descriptor: 4 bytes of its own header and a
        // name of 8 bytes. IDENTIFY data are made of little-endian words, so the name starts with
        // byte 217 and then 216.
        const bytes name = part(bench.run(0, vpd(0x83), 32).data(), 4, 12);
        EXPECT_EQ(part(name, 0, 6), (bytes{1, 3, 0, 8, identify[217], identify[216]}));

        const drive_command &unknown = bench.run(0, vpd(0xB0), 64);
        EXPECT_EQ(unknown.ended, INVALID);
        // The field pointer names byte 2 of the CDB, where the page code is.
        EXPECT_EQ(unknown.sense[16], 2);
    });
}

TEST(ScsiToAta, ADiskBeyondTwoTebibytesIsSizedAndAddressedAndNamesItsBadBlocks)
{
    in_own_process([] {
        // The block number needs 33 bits and its bytes all differ, so a lost or swapped byte would
        // lead to another block.
        constexpr u64 HIGH_BLOCK = 0x1'0203'0405;
        rig r({.disks = 1, .data_blocks = HIGH_BLOCK + 100, .traits = {.physical_sector_exponent = 3}});
        drive_bench bench;

        // The last block doesn't fit in the 32 bits of this answer, which therefore shows all
        // ones, followed by the block size 0x200.
        EXPECT_EQ(bench.run(0, block_cdb(SCSI_READ_CAPACITY_10, 0, 0), 8).data(),
                  (bytes{255, 255, 255, 255, 0, 0, 2, 0}));
        const bytes capacity = bench.run(0, with(block_cdb(SCSI_SERVICE_ACTION_IN, 0, 32), 1, 0x10), 32).data();
        EXPECT_EQ(load_be64(&capacity[0]), r.disk(0).blocks() - 1);
        // After the block size of 512 comes the exponent 3 at byte 13, for 2^3 = 8 logical blocks
        // in a physical one.
        EXPECT_EQ(part(capacity, 8, 8), (bytes{0, 0, 2, 0, 0, 3, 0, 0}));

        bench.wait(bench.write(0, HIGH_BLOCK, random_blocks(2, 1)));
        EXPECT_TRUE(same_blocks(r.disk(0).peek(HIGH_BLOCK, 2), random_blocks(2, 1)));

        // Service action 0x11 with the two top bits set is a WRITE LONG that marks one block as
        // unreadable. It carries no data, unlike the one that is refused above.
        EXPECT_EQ(bench.run(0, with(block_cdb(SCSI_SERVICE_ACTION_OUT, HIGH_BLOCK + 1, 0), 1, 0xD1)).ended, ENDED_WELL);
        const drive_command &read = bench.wait(bench.read(0, HIGH_BLOCK, 2));
        EXPECT_EQ(read.ended, UNREADABLE);
        // The bad block's number is too large for the 4-byte field of fixed format sense data, so
        // it comes in a descriptor: type 0, length 10, and 0x80 to say that it is valid.
        EXPECT_EQ(part(read.sense, 7, 5), (bytes{12, 0x00, 0x0A, 0x80, 0}));
        EXPECT_EQ(read.sense_block, HIGH_BLOCK + 1);
    });
}

TEST(ScsiToAta, ModeAndLogPagesShowAndChangeTheStateOfTheDisk)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        const bytes select = {SCSI_MODE_SELECT_6, 0x10, 0, 0, 32, 0};
        const auto page_flags = [&](u8 page) {
            return bench.run(0, {SCSI_MODE_SENSE_6, 0, page, 0, 32, 0}, 32).data()[14];
        };

        // The cache is switched on first and then off, so at least one of the two rounds has to
        // change the disk's setting, and the page read back must agree each time.
        for (const u8 write_cache : {0x04, 0x00}) {
            EXPECT_EQ(bench.run(0, select, 0, mode_page(MODE_PAGE_CACHING, write_cache)).ended, ENDED_WELL);
            EXPECT_EQ(r.disk(0).write_cache_enabled(), write_cache != 0);
            EXPECT_EQ(page_flags(MODE_PAGE_CACHING), write_cache);
        }

        r.disk(0).damage(77);
        EXPECT_EQ(bench.run(0, block_cdb(SCSI_VERIFY_10, 70, 10)).sense[0], 0xF0);
        // Flag 0x04 of the control page asks for descriptor format sense data. The same bad block
        // is reported with 0xF0 in byte 0 before this and with 0xF2 after it.
        EXPECT_EQ(bench.run(0, select, 0, mode_page(MODE_PAGE_CONTROL, 0x04)).ended, ENDED_WELL);
        EXPECT_EQ(page_flags(MODE_PAGE_CONTROL), 0x04);
        const drive_command &verify = bench.run(0, block_cdb(SCSI_VERIFY_16, 70, 10));
        EXPECT_EQ(verify.sense[0], 0xF2);
        EXPECT_EQ(verify.sense_block, 77u);

        const bytes exceptions = {SCSI_LOG_SENSE, 0, 0x6F, 0, 0, 0, 0, 0, 24, 0};
        // The page length 12 covers one parameter with a header of 4 bytes and 8 bytes of data,
        // whose first two are the sense codes that change once the disk predicts a failure.
        EXPECT_EQ(part(bench.run(0, exceptions, 24).data(), 0, 10), (bytes{0x2F, 0, 0, 12, 0, 0, 0, 8, 0, 0}));
        r.disk(0).predict_failure(true);
        EXPECT_EQ(part(bench.run(0, exceptions, 24).data(), 8, 2), (bytes{0x5D, 0x10}));
    });
}

TEST(ScsiToAta, TheFieldsOfMicrocodeAndPassThroughCommandsReachTheirRegisters)
{
    in_own_process([] {
        rig r({.disks = 1});
        drive_bench bench;
        ata_command seen;
        // The hook copies the command and then aborts it, so the disk never takes the microcode.
        r.disk(0).on_command([&](const ata_command &command) { return seen = command, fault{fault::abort}; });

        bench.run(0, {SCSI_WRITE_BUFFER, 7, 0, 0x02, 0x04, 0, 0x02, 0x06, 0, 0}, 0, bytes(0x20600));
        // The offset 0x020400 is block 0x102 and the length 0x020600 is 0x103 blocks. The low byte
        // of the length goes to the count and its high byte to the lowest LBA byte, with the
        // offset above it: 0x01, 0x02, 0x01.
        EXPECT_EQ(std::tuple(seen.opcode, seen.features, seen.count, seen.lba), std::tuple(0x92, 3, 0x03, 0x010201));

        bench.run(0, {SCSI_ATA_PASS_THROUGH_16, 9, 0x0E, 1, 2, 3, 4, 0x44, 0x11, 0x55, 0x22, 0x66, 0x33, 0x40, 0x2F, 0},
                  512);
        // The 16-byte form alternates the high and low halves of the LBA: 0x44, 0x55 and 0x66 are
        // bits 24 to 47, while 0x11, 0x22 and 0x33 are bits 0 to 23.
        EXPECT_EQ(std::tuple(seen.opcode, seen.features, seen.count, seen.lba, seen.device),
                  std::tuple(0x2F, 0x0102, 0x0304, 0x665544332211, 0x40));
        r.disk(0).on_command({});
    });
}

TEST(ScsiToAta, APacketDeviceGetsItsCommandsAsTheyAreAndADiskCanFollowIt)
{
    in_own_process([] {
        machine::atapi_drive optical;
        // The firmware is loaded only after the optical drive is in its bay, so it finds the drive
        // while starting. The drive is declared before the rig and so outlives it.
        rig r({.disks = 1, .load = false});
        r.plug(1, optical);
        r.load();
        drive_bench bench;

        // The adapter can't move an odd number of bytes.
        const bytes identity = bench.run(1, {SCSI_INQUIRY, 0, 0, 0, 36, 0}, 36).data();
        EXPECT_EQ(identity[0], SCSI_TYPE_OPTICAL);
        EXPECT_EQ(bench.run(1, {SCSI_INQUIRY, 0, 0, 0, 35, 0}, 35).data(),
                  (bytes{identity.begin(), identity.end() - 1}));
        // Six zero bytes are a TEST UNIT READY, which the drive answers itself: there is no disc
        // in it.
        EXPECT_EQ(bench.run(1, bytes(6)).ended, ending(IOP_SCSI_STATUS, SENSE_NOT_READY, ASC_MEDIUM_NOT_PRESENT));

        machine::disk &disk = r.new_disk();
        r.plug(1, disk);
        // The bay has to be known as a disk again before the write, since until then the firmware
        // may still treat it as a packet device.
        ASSERT_TRUE(
            eventually([] { return drive_params[1].drive_present && !drive_params[1].non_disk_device_present; }));
        bench.wait(bench.write(1, 5, random_blocks(1, 1)));
        EXPECT_TRUE(same_blocks(disk.peek(5), random_blocks(1, 1)));
    });
}

}  // namespace
}  // namespace tarvo::test
