// The host driver over a firmware that is slow, keeps commands or gives answers that the real one has no reason to.
// The tests stand between the two, in the table of entries.
#include "driver/controller.h"
#include "firmware/entry_points.h"
#include "host/dma_buffer.h"
#include "tests/support/driver_calls.h"

namespace tarvo::test {
namespace {

// These tests swap the entry through which the driver hands over a command, raidstack.new_command,
// for a lambda that holds the command back or answers it itself. The host calls under test then
// run into the delay or the odd answer, and the tests check results, log lines and the device
// table. The lambdas capture nothing, so what they share with a test lies outside it: the withheld
// commands are here, in order of arrival. Each test runs in its own process and counts on this
// list being empty at its start. Passing a kept command to CISS_NewCommand lets it go on.
std::vector<CommandList_struct *> kept;

TEST(OddFirmware, TheFinalFlushMayTakeLongerThanAnyOtherCommand)
{
    in_own_process([] {
        rig r({.disks = 1, .mode = scheduler_mode::simulated});
        raidstack.new_command = [](CommandList_struct *list) { kept.push_back(list); };
        // The thread has to run before the unload, which waits for the flush that only this thread
        // hands on, 200 seconds later. By then the flush has been kept, otherwise at(0) would
        // throw.
        thread slow_flush("flush", [] {
            msleep(200'000);
            CISS_NewCommand(kept.at(0));
        });
        r.unload();
        EXPECT_TRUE(r.logged("Controller cache flushed"));
    });
}

TEST(OddFirmware, ACommandThatIsLongOverdueHasItsVolumeResetAndEndsOnce)
{
    in_own_process([] {
        rig r({.disks = 1, .mode = scheduler_mode::simulated});
        const unsigned unit = visible_volume({.drives = {0}});
        const bytes data = random_blocks(1, 1);
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));

        // Nothing moves until the reset comes.
        raidstack.new_command = [](CommandList_struct *list) {
            // The overdue read is kept first and the reset message last. The entry is restored
            // before the list is replayed, so commands that follow go straight to the firmware.
            // The replay keeps the order of arrival, and the read therefore completes along with
            // the reset.
            kept.push_back(list);
            if (ciss_type_of(list->TypeAttrDir) == CISS_TYPE_MESSAGE) {
                raidstack.new_command = CISS_NewCommand;
                std::ranges::for_each(kept, CISS_NewCommand);
            }
        };
        const u64 start = clock_ns();
        EXPECT_TRUE(volume_holds(unit, 0, data));
        // The read returns the right data, but only after more than 60 seconds, which shows that
        // it waited for the reset and wasn't answered early.
        EXPECT_GT(clock_ns() - start, 60 * NS_PER_SECOND);
        EXPECT_TRUE(r.logged("LUN Reset from host for unit U00"));
        EXPECT_TRUE(r.logged("abort for overdue command 0x28 succeeded"));
        EXPECT_FALSE(r.logged("bus reset for overdue"));
        EXPECT_TRUE(volume_holds(unit, 0, data));
    });
}

TEST(OddFirmware, WhatComesBackAfterEverybodyHasGivenUpReachesNobody)
{
    in_own_process([] {
        rig r({.disks = 1, .mode = scheduler_mode::simulated});
        const scsi_device_ref device = scsi_find_device(0, 0, visible_volume({.drives = {0}}));
        // The data buffer is declared outside the inner block because the kept read still points
        // to it and may fill it when it is replayed. The scatterlist and the command live on the
        // heap inside the block and are gone by then, so a late completion that touched them would
        // touch freed memory.
        const host::dma_buffer buffer(512);
        raidstack.new_command = [](CommandList_struct *list) { kept.push_back(list); };
        {
            const auto list = std::make_unique<scatterlist>(buffer.data(), 512);
            const auto read = std::make_unique<scsi_cmnd>(
                scsi_cmnd{device.get(), {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1}, 10, DMA_FROM_DEVICE, list.get(), 1});
            scsi_execute(read.get());
            EXPECT_TRUE(read->abandoned);
        }
        EXPECT_TRUE(r.logged("Device failed to become ready"));
        EXPECT_EQ(kept.size(), 1 + 2 + 20u) << "the read, the resets of the abort and the bus reset, and the polls";

        raidstack.new_command = CISS_NewCommand;
        // Now all 23 old commands complete at once. The count of outstanding commands must fall
        // back to 0, and a fresh read must still work.
        std::ranges::for_each(kept, CISS_NewCommand);
        EXPECT_TRUE(eventually([] { return attribute_of_host("commands_outstanding") == "0\n"; }));
        EXPECT_TRUE(ok(host::scsi(0, {cdb_10(SCSI_READ_10, 0, 1), 512})));
    });
}

TEST(OddFirmware, ALunListThatIsTooLongFillsTheDeviceTableAndNoMore)
{
    in_own_process([] {
        rig r({.disks = 0});
        raidstack.new_command = [](CommandList_struct *list) {
            u8 *data = bytes_at(list->SgList[0].address);
            if (list->Cdb[0] == CISS_REPORT_LOGICAL_LUNS || list->Cdb[0] == CISS_REPORT_PHYSICAL_LUNS) {
                // The length is in bytes at 8 a LUN, so this claims 0x1FFFFFFF entries, while only
                // 64 are written. They start at index 1 because the first 8 bytes are the header
                // of the list.
                store_be32(data, 0xFFFFFFF8);
                for (u8 n = 0; n < 64; n++)
                    reinterpret_cast<ciss_lun *>(data)[n + 1] = list->Cdb[0] == CISS_REPORT_LOGICAL_LUNS
                                                                    ? ciss_volume_lun(n)
                                                                    : ciss_lun{{0, 0, 0, 0, 0, 0, n, 1}};
            }
            ciss_cmd_completion(list);
        };
        EXPECT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(r.logged("too many luns 512"));
        EXPECT_EQ(scsi_devices().size(), MAX_SCSI_DEVICES);

        raidstack.new_command = CISS_NewCommand;
        // With the real answers back and no disks in the machine, a second scan has to empty the
        // table again.
        EXPECT_TRUE(ok(host::rescan()));
        EXPECT_TRUE(scsi_devices().empty());
    });
}

TEST(OddFirmware, EachCommandStatusBecomesTheRightScsiResult)
{
    // In each result the low byte is the SCSI status and bits 16 to 23 are the host's own code:
    // 0x18 passes a reservation conflict through, and 0x70000 is host code 7, a general error. The
    // same sense key can go either way, as ABORTED COMMAND becomes 0xB0000 with code 0x47 but
    // stays a plain check condition with 0x28. Status 99 stands for one that the driver doesn't
    // know.
    static const struct {
        u16 command_status;
        u8 scsi_status, key, asc;
        u32 result;
    } cases[] = {
        {CMD_DATA_UNDERRUN, 0, 0, 0, 0},
        {CMD_DATA_OVERRUN, 0, 0, 0, 0},
        {CMD_TARGET_STATUS, 0, 0, 0, 0x10000},
        {CMD_TARGET_STATUS, 0x18, 0, 0, 0x18},
        {CMD_TARGET_STATUS, 2, SENSE_NOT_READY, 0x04, 2},
        {CMD_TARGET_STATUS, 2, SENSE_ABORTED_COMMAND, 0x47, 0xB0000},
        {CMD_TARGET_STATUS, 2, SENSE_ABORTED_COMMAND, 0x28, 2},
        {CMD_HARDWARE_ERR, 0, 0, 0, 0x70000},
        {CMD_ABORTED, 0, 0, 0, 0x50000},
        {CMD_UNSOLICITED_ABORT, 0, 0, 0, 0x80000},
        {CMD_TIMEOUT, 0, 0, 0, 0x30000},
        {CMD_UNABORTABLE, 0, 0, 0, 0x70000},
        {99, 0, 0, 0, 0x70000},
    };
    in_own_process([] {
        rig r({.disks = 1});
        const scsi_device_ref device = scsi_find_device(0, 0, visible_volume({.drives = {0}}));
        raidstack.new_command = [](CommandList_struct *list) {
            // Byte 1 of the CDB carries the index of the case, so the lambda can find its row
            // without capturing anything.
            const auto &it = cases[list->Cdb[1]];
            auto &info = *static_cast<ErrorInfo *>(OS_GetCissBufferVirtAddr(list->Tag, CISS_BUFFER_ERROR_INFO, 0));
            // The sense length claims 255 bytes and the residual count is 77 in every case. Key
            // and additional code go to bytes 2 and 12, their places in fixed format sense data.
            info = {it.scsi_status, 255, it.command_status, 77};
            info.SenseData[2] = it.key;
            info.SenseData[12] = it.asc;
            ciss_cmd_completion(list);
        };
        for (u8 i = 0; i < count_of(cases); i++) {
            scsi_cmnd command{.device = device.get(), .cmnd = {0, i}, .cmd_len = 6, .retries = 0};
            scsi_execute(&command);
            EXPECT_EQ(command.result, cases[i].result) << int(i);
            EXPECT_EQ(command.resid, 77u);
            EXPECT_EQ(command.sense_buffer[12], cases[i].asc);
        }
        // The firmware's entry returns before the rig goes, since the lambda can only answer
        // commands whose byte 1 is an index into the table.
        raidstack.new_command = CISS_NewCommand;
    });
}

}  // namespace
}  // namespace tarvo::test
