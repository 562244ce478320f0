// What a drive receives when the firmware sends it a command of its own, and what the console says when one fails.
#include "firmware/drives/drive/internal_command.h"

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/records/drives/injected_faults.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "tests/inside/sas_rig.h"

namespace tarvo::test {
namespace {

// The body runs in a task, with one SAS disk as drive 0.
void with_disk(const std::function<void(rig &, sas_disk &, const drive_commands &)> &body)
{
    in_own_process([&] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        in_task([&] {
            const sector_buffer buffer = XRRAM_buffer(8);
            buffer.clear();
            locked([&] { disk.history.clear(); });
            body(r, disk, drive_commands(0, get_thread_logical(), buffer));
        });
    });
}

std::vector<u32> lengths_asked(sas_disk &disk)
{
    std::vector<u32> lengths;
    for (const sas_command &command : locked([&] { return std::exchange(disk.history, {}); }))
        lengths.push_back(command.room);
    return lengths;
}

TEST(InternalCommand, EachOperationGetsItsCdbAndMovesItsDataTheRightWay)
{
    struct operation {
        internal_cmd command;
        bytes cdb;
        u32 in = 0, out = 0;
    };
    constexpr u64 FAR = 0x0102030405;
    const operation operations[] = {
        {{.op = 0x03, .length = 64}, {0x03, 0, 0, 0, 18}, 18},
        {{.op = op::reassign_blocks(2), .length = 12}, {0x07, 2}, 0, 12},
        {{.op = op::start_unit(true)}, {0x1B, 1, 0, 0, 1}},
        {{.op = op::send_diagnostic(0x10).with(INTERNAL_KEEP_REQUEST_TYPE), .length = 300},
         {0x1D, 0x10, 0, 1, 44},
         0,
         300},
        {{.op = 0x25, .length = 8}, {0x25, 0, 0, 0, 0, 0, 0, 0, 1}, 8},
        {{.op = {0x27, 0, 1}, .bmic_command = 0xC2, .length = 4}, {0x27, 1, 0, 0, 0, 0, 0xC2, 0, 4}, 0, 4},
        {{.op = 0x28, .block = 0x01020304, .length = 1024}, {0x28, 0, 1, 2, 3, 4, 0, 0, 2}, 1024},
        {{.op = op::repeated_write(0x2A, 3).with(INTERNAL_KEEP_REQUEST_TYPE), .block = 9, .length = 512},
         {0x2A, 0, 0, 0, 0, 9, 0, 0, 3},
         0,
         1536},
        {{.op = 0x2F, .block = 9, .length = 1 << 20}, {0x2F, 0, 0, 0, 0, 9, 0, 8, 0}},
        {{.op = {0x35, 0, 2}, .block = 9, .length = 1024}, {0x35, 2, 0, 0, 0, 9, 0, 0, 2}},
        {{.op = op::write_buffer(7), .block = 9, .length = 512}, {0x3B, 7, 0, 0, 0, 0, 0, 2, 0}, 0, 512},
        {{.op = 0x3E, .block = 9, .length = 520}, {0x3E, 0, 0, 0, 0, 9, 0, 2, 8}, 520},
        {{.op = op::write_long_10(0x40), .block = 9}, {0x3F, 0x40, 0, 0, 0, 9}},
        {{.op = op::sanitize(0x81), .length = 8}, {0x48, 0x81, 0, 0, 0, 0, 0, 0, 8}, 0, 8},
        {{.op = op::log_select(0x40), .length = 260}, {0x4C, 1, 0x40, 0, 0, 0, 0, 1, 4}, 0, 260},
        {{.op = 0x8A, .block = FAR, .length = 512}, {0x8A, 0, 0, 0, 0, 1, 2, 3, 4, 5, 0, 0, 0, 1}, 0, 512},
        {{.op = 0x8F, .block = FAR, .length = 1 << 25}, {0x8F, 0, 0, 0, 0, 1, 2, 3, 4, 5, 0, 1, 0, 0}},
        {{.op = 0x91, .block = FAR}, {0x91, 0, 0, 0, 0, 1, 2, 3, 4, 5}},
        {{.op = op::service_action_in(0x11), .block = FAR, .length = 520},
         {0x9E, 0x11, 0, 0, 0, 1, 2, 3, 4, 5, 0, 0, 2, 8},
         520},
        {{.op = op::service_action_out(0x11), .block = FAR, .length = 520},
         {0x9F, 0x11, 0, 0, 0, 1, 2, 3, 4, 5, 0, 0, 2, 8},
         0,
         520},
        {{.op = op::maintenance_out(6), .length = 68}, {0xA4, 6, 0, 0, 0, 0, 0, 0, 0, 68}, 0, 68},
        {{.op = op::vendor_tlr(1)}, {0xC2, 1}},
    };

    with_disk([&](rig &, sas_disk &disk, const drive_commands &commands) {
        sas_command seen;
        locked([&] {
            disk.script = [&](const sas_command &command) { return sas_answer{bytes((seen = command).room)}; };
        });

        for (auto [command, cdb, in, out] : operations) {
            command.buffer = commands.buffer;
            command.logical = commands.logical;
            command.physical = commands.physical;
            cdb.resize(16);
            EXPECT_EQ(internal_command_wait(command), STATUS_GOOD);
            EXPECT_EQ(seen.cdb, cdb);
            EXPECT_EQ(std::pair(seen.room, seen.data.size()), std::pair(in, size_t{out})) << int(cdb[0]);
        }
        locked([&] { disk.script = nullptr; });
    });
}

TEST(InternalCommand, AReplyIsFetchedAtTheLengthThatItAnnounces)
{
    with_disk([](rig &r, sas_disk &disk, const drive_commands &commands) {
        locked([&] { disk.inquiry_tail.clear(); });
        EXPECT_EQ(commands.fetch(SCSI_INQUIRY, 60), STATUS_GOOD);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{6, 36}));
        (void)commands.fetch(SCSI_INQUIRY, 20);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{6, 20}));
        (void)commands.fetch(SCSI_REPORT_LUNS, 1032);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{16}));
        (void)commands.mode_sense(MODE_PAGE_CACHING);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{14, 32}));

        drive_params[commands.drive].remembered_len_inf_excpt = 0;  // identification has read the page
        (void)commands.fetch(op::log_sense(0x6F), 100);
        (void)commands.fetch(op::log_sense(0x6F), 100);
        (void)commands.fetch(op::log_sense(0x6F), 8);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{4, 24, 24, 8}));

        locked([&] {
            disk.script = [](const sas_command &command) {
                bytes growing(command.room);
                store_be16(&growing[2], u16(command.room + 6));
                return sas_answer{growing};
            };
        });
        EXPECT_EQ(commands.fetch(SCSI_READ_DEFECTS_10, 4096), STATUS_GOOD);
        EXPECT_EQ(lengths_asked(disk), (std::vector<u32>{4, 14, 24, 34}));
        EXPECT_TRUE(r.logged("D000 internal_command op=0x37 inconsistent header len (bc=44,sg=34)"));
        locked([&] { disk.script = nullptr; });
    });
}

TEST(InternalCommand, OnlyUnexpectedFailuresAreReportedAndWithWhatHelpsToFindTheirCause)
{
    struct failure {
        internal_cmd command;
        sas_answer answer;
        const char *report;  // null: none
    };
    const failure failures[] = {
        {{.op = SCSI_TEST_UNIT_READY}, sas_answer::check(BECOMING_READY), nullptr},
        {{.op = op::vpd_page(0xD0), .length = 60}, sas_answer::check(BAD_CDB_FIELD), nullptr},
        {{.op = SCSI_MODE_SENSE_6, .length = 60}, sas_answer::check(INTERNAL_FAILURE), nullptr},
        {{.op = SCSI_READ_10, .length = 512}, {.status = SCSI_STATUS_RESERVATION_CONFLICT}, nullptr},
        {{.op = op::vpd_page(0x80), .length = 60}, sas_answer::check(BAD_CDB_FIELD), " KCQ=5:24:00\n Bad CDB:"},
        {{.op = SCSI_READ_16, .block = 0x123456789, .length = 1024},
         sas_answer::check(UNRECOVERED_READ),
         " KCQ=3:11:00\n LBA=0x123456789 Cnt=0x2\n"},
        {{.op = SCSI_WRITE_10, .block = 0x20000, .length = 512},
         sas_answer::check(BLOCK_OUT_OF_RANGE),
         " LBA=0x20000 Cnt=0x1 DrvCap=0x14000 MetaLBA=0x4000\n"},
        // Last, because this answer takes the drive out of service.
        {{.op = SCSI_READ_10, .length = 512}, sas_answer::check(SANITIZE_IN_PROGRESS), nullptr},
    };

    with_disk([&](rig &r, sas_disk &disk, const drive_commands &commands) {
        for (auto [command, answer, report] : failures) {
            locked([&] { disk.script = answering(command.op.opcode, answer); });
            r.clear_log();
            command.buffer = commands.buffer;
            command.logical = commands.logical;
            command.physical = commands.physical;
            if (command.op.opcode == SCSI_READ_10 || command.op.opcode == SCSI_READ_16 ||
                command.op.opcode == SCSI_WRITE_10) {
                command.op.options = INTERNAL_KEEP_REQUEST_TYPE;
                commands.logical->request_type = RT_NO_RECOVERY;
            }

            EXPECT_TRUE(status_failed(internal_command_wait(command)));
            EXPECT_EQ(r.logged("Fatal PR="), report != nullptr) << r.log();
            EXPECT_TRUE(!report || r.logged(report)) << r.log();
        }
    });
}

TEST(InternalCommand, AnInjectedErrorCostsAMarkedDriveOneRetry)
{
    with_disk([](rig &, sas_disk &disk, const drive_commands &commands) {
        fault_injection_buffer.iop_error = IOP_PARITY_ERROR;
        IoPathVars.injected_error_types = INJECT_DRIVE_ERROR;
        const auto attempts = [&] {
            EXPECT_EQ(commands.send(SCSI_TEST_UNIT_READY), STATUS_GOOD);
            return lengths_asked(disk).size();
        };

        fault_injection_drives[0] = 0b10;
        EXPECT_EQ(attempts(), 1u);
        fault_injection_drives[0] = 0b11;
        EXPECT_EQ(attempts(), 2u);
        EXPECT_EQ(attempts(), 1u);
    });
}

}  // namespace
}  // namespace tarvo::test
