// The parts of recovery that no SATA disk or management command of this controller reaches: the sense codes and
// commands of SAS drives, predicted failures, and the rebuild's modes and priorities.
#include "firmware/bkgnd/discovery/unfail_drive.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/rebuild/rebuild_quiesce.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/mark_bad.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/ris/save_ris.h"
#include "tests/inside/drive_bench.h"
#include "tests/inside/in_task.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/sas_port.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;

// The volume's strip is as long as this filled area. A data read can therefore be told by its
// address alone: it begins below block 64, and block 128 surely lies outside.
constexpr u64 FILLED_BLOCKS = 64;

// Two SAS disks as a mirror. On an idle mirror the first read goes to the first copy.
struct sas_mirror {
    // The order of the members matters: they are destroyed in reverse, so the machine goes first,
    // while the port and the disks it uses still exist. The machine is optional because it may
    // only be made once the disks are attached.
    sas_disk disks[2];
    sas_port port;
    std::optional<rig> machine;
    const bytes data = random_blocks(FILLED_BLOCKS, 1);

    // The disks are attached before the machine is made, so that its start finds them. All setup
    // traffic is over before a test sets its script, so no fault can hit the creation of the
    // volume, the first write or the save.
    sas_mirror()
    {
        port.attach(disks[0], 0);
        port.attach(disks[1], 1);
        machine.emplace(rig_options{.disks = 0});
        host::create_volume({.level = host::raid_level::raid1, .drives = {0, 1}, .strip_blocks = FILLED_BLOCKS});
        IoPathVars.diags_options = DIAGS_NO_SURFACE_ANALYSIS | DIAGS_READ_COPY_0;
        EXPECT_TRUE(ok(host::write_blocks(0, 0, data)));
        save_the_record();  // a repair waits for the save that follows a first write
    }

    void script(decltype(sas_device::script) script)
    {
        // The machine is already running and may send the disk a command at any moment, so the
        // script is exchanged with interrupts off.
        interrupts_off lock;
        disks[0].script = std::move(script);
    }
};

// Only the start address counts, from bytes 2 to 5 of the command. A read of 8 blocks from block
// 60 is a data read, one from block 64 is not. Reads of the record near the end of the disk thus
// stay out of the scripts' way.
bool reads_data(const sas_command &command)
{
    return command.opcode() == SCSI_READ_10 && load_be32(&command.cdb[2]) < FILLED_BLOCKS;
}

template <typename Work>
void in_background(Work work)
{
    // Starting the task doesn't wait for it. The wait for this flag holds the caller back, so the
    // work may refer to the caller's locals, and what it changes can be looked at afterwards.
    std::atomic<bool> done{false};
    run_in_background_task([&] {
        work();
        done = true;
    });
    ASSERT_TRUE(eventually([&] { return done.load(); }));
}

TEST(SenseCodes, DecideWhetherADriveIsKeptAndForWhatItIsFailed)
{
    // A sense code is written as key, additional code and qualifier, one byte each: 0x020401 is
    // key 2, code 04, qualifier 01. That the finer parts count is seen in the two codes of key 2,
    // and in the two of key 3, which lead to different reasons.
    const struct {
        sas_answer answer;
        u8 reason;
    } cases[] = {
        {sas_answer::check(0x020401), FAIL_STILL_NOT_READY},
        {sas_answer::check(0x023100), FAIL_NOT_READY},
        {sas_answer::check(0x030200), FAIL_POSITIONING_ERROR},
        {sas_answer::check(0x033100), FAIL_FATAL_MEDIUM_ERROR},
        {sas_answer::check(0x044400), FAIL_HARDWARE_ERROR},
        {sas_answer::check(0x040400), FAIL_HARDWARE_ERROR},
        {sas_answer::check(0x072700), FAIL_WRITE_PROTECTED},
        {sas_answer::check(0x0B4700), FAIL_ABORTED_COMMAND},
        {{.transport_error = IOP_SELECTION_TIMEOUT}, FAIL_TIMEOUT},
        {{.transport_error = IOP_AUTOSENSE_FAILED}, FAIL_AUTOSENSE},
        {{.transport_error = IOP_BUS_RESET}, FAIL_NONE},
        {sas_answer::check(0x052400), FAIL_NONE},
    };
    for (const auto &[answer, reason] : cases) {
        // Each case fails or keeps drive 0 in global tables, so each needs a machine of its own.
        in_own_process([&] {
            SCOPED_TRACE(testing::Message() << std::hex << answer.sense << " " << int(answer.transport_error));
            sas_mirror mirror;
            // The error comes back on every data read, retries included, while writes and all
            // other commands succeed. The first copy can't deliver the data at all, so the host's
            // data has to come from the second disk.
            mirror.script(
                [&](const sas_command &command) { return reads_data(command) ? std::optional(answer) : std::nullopt; });
            EXPECT_TRUE(volume_holds(0, 0, mirror.data));
            EXPECT_EQ(drive_params[0].init_failure_reason, reason);
            EXPECT_EQ(unit_cfg(0)->volume_state, reason == FAIL_NONE ? VOL_OK : VOL_DEGRADED);
            // This holds for the cases with FAIL_NONE too: a drive that is kept still has the
            // error in its log.
            EXPECT_NE(drive_params[0].error_log.errors_logged, 0u);
        });
    }
}

// The disk has had trouble with a block, and delivers the data all the same.
sas_answer read_with_difficulty(sas_disk &disk, const sas_command &command, u32 block)
{
    // Key 1 is a recovered error: the status is a check condition, yet the data is valid. So the
    // blocks asked for, counted in bytes 7 and 8 of the command, are added to the answer.
    sas_answer answer = sas_answer::check(0x011701, block);
    for (u32 i = 0; i < load_be16(&command.cdb[7]); i++)
        std::ranges::copy(disk.written[load_be32(&command.cdb[2]) + i], std::back_inserter(answer.data));
    return answer;
}

TEST(RecoveredError, LosesNoDataAndHasItsBlockMovedInTheBackground)
{
    in_own_process([] {
        constexpr u32 WEAK = 37;
        sas_mirror mirror;
        bool moved = false;
        mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
            if (command.opcode() == SCSI_REASSIGN_BLOCKS) {
                // The list has a header of four bytes, whose last two hold the length of what
                // follows, 4, and then one block address of four bytes, 37.
                EXPECT_EQ(command.data, (bytes{0, 0, 0, 4, 0, 0, 0, WEAK}));
                // Reassigning loses the block's contents here, so the comparison at the end only
                // succeeds if the firmware has written the data back.
                mirror.disks[0].written.erase(WEAK);
                moved = true;
                return sas_answer{};
            }
            // The subtraction is unsigned, so one comparison tests both ends. A read of 8 blocks
            // from 32 gives 5, less than 8, and covers block 37. From 40 the difference wraps
            // round to a huge number and the read is left alone.
            if (moved || !reads_data(command) || WEAK - load_be32(&command.cdb[2]) >= load_be16(&command.cdb[7]))
                return std::nullopt;
            return read_with_difficulty(mirror.disks[0], command, WEAK);
        });

        // The temporary before the comma lives until the end of the whole expression, so
        // interrupts are off just while the list of commands is counted.
        const size_t reads_before = (interrupts_off(), mirror.disks[1].received(SCSI_READ_10).size());
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
        // The second copy has had no read, so the host got the data that came with the recovered
        // error. Moving the block is left to the background.
        EXPECT_EQ((interrupts_off(), mirror.disks[1].received(SCSI_READ_10).size()), reads_before);
        // The entry leaves the list when the block has been dealt with, so an empty list tells
        // that the background work is over.
        EXPECT_TRUE(eventually([] { return get_media_error_count() == 0; }));
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
        EXPECT_EQ(unit_cfg(0)->volume_state, VOL_OK);
        interrupts_off lock;
        EXPECT_TRUE(moved);
        EXPECT_EQ(mirror.disks[0].written[WEAK], mirror.disks[1].written[WEAK]);
    });
}

TEST(RecoveredError, OfAnEarlierCommandIsNotTakenForDataThatNeverCame)
{
    in_own_process([] {
        sas_mirror mirror;
        // The exchange returns the old value: false for the first data read, which gets the error,
        // and true for each later one, which the disk answers normally. The flag lives in the
        // lambda, which is why that is mutable.
        mirror.script([told = false](const sas_command &command) mutable -> std::optional<sas_answer> {
            if (!reads_data(command) || std::exchange(told, true))
                return std::nullopt;
            // A deferred error belongs to a command that ended earlier, and this answer carries no
            // data. Were it treated like an ordinary recovered error, the host would be given a
            // buffer that was never filled.
            return sas_answer{.status = SCSI_STATUS_CHECK_CONDITION, .sense = 0x011701, .deferred = true};
        });
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
    });
}

TEST(RecoveredError, OfTheOtherCopyDoesNotKeepABlockFromBeingRegenerated)
{
    in_own_process([] {
        sas_mirror mirror;
        // Each data read of the first disk fails at its first block, however short it is, so the
        // blocks can only be regenerated from the other copy.
        mirror.script([](const sas_command &command) {
            return reads_data(command) ? std::optional(sas_answer::check(UNRECOVERED_READ, load_be32(&command.cdb[2])))
                                       : std::nullopt;
        });
        {
            // The mirror's own helper reaches only the first disk. Here the second one reports
            // trouble with each data read but sends the data along, and that has to be good enough
            // as a source.
            interrupts_off lock;
            mirror.disks[1].script = [&](const sas_command &command) {
                return reads_data(command)
                           ? std::optional(read_with_difficulty(mirror.disks[1], command, load_be32(&command.cdb[2])))
                           : std::nullopt;
            };
        }
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
    });
}

// The drive doesn't say which block it is, and moving the block wipes it.
TEST(BadBlockOfASasDrive, IsSearchedForReassignedAndGivenItsDataBack)
{
    in_own_process([] {
        constexpr u32 BAD = 37;
        sas_mirror mirror;
        bool bad = true;
        mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
            if (command.opcode() == SCSI_REASSIGN_BLOCKS) {
                EXPECT_EQ(command.data, (bytes{0, 0, 0, 4, 0, 0, 0, BAD}));
                mirror.disks[0].written.erase(BAD);
                bad = false;
                return sas_answer{};
            }
            // The answer names no block, and any data read that covers block 37 fails until the
            // block is reassigned. The firmware can only find it by narrowing down its reads.
            if (bad && reads_data(command) && BAD - load_be32(&command.cdb[2]) < load_be16(&command.cdb[7]))
                return sas_answer::check(UNRECOVERED_READ);
            return std::nullopt;
        });

        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
        // 0x25 is 37, so the search ended at exactly the bad block.
        EXPECT_TRUE(mirror.machine->logged("D000 Unrecovered read LBA=0x25"));
        EXPECT_EQ(unit_cfg(0)->volume_state, VOL_OK);
        interrupts_off lock;
        EXPECT_FALSE(bad);
        EXPECT_EQ(mirror.disks[0].written[BAD], mirror.disks[1].written[BAD]);
    });
}

// Until the block is written back, only the record tells where its data is. Another task is saving the record
// meanwhile.
TEST(BadBlockOfASasDrive, IsOnlyReassignedWhenTheRecordSaysThatItsDataIsSaved)
{
    in_own_process([] {
        constexpr u32 BAD = 37;
        sas_mirror mirror;
        // Fetches one byte of the record as it stands on the first disk, not in the controller's
        // memory. The offset is split into block and byte: with blocks of 512 bytes, offset 1000
        // is byte 488 of the record's second block.
        const auto stored = [&](size_t offset) {
            const u64 block =
                mirror.disks[0].blocks - RESERVED_BLOCKS + stored_record::FIRST_COPY + offset / BLOCK_BYTES;
            return mirror.disks[0].written[block].at(offset % BLOCK_BYTES);
        };
        bool bad = true;
        mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
            if (command.opcode() == SCSI_REASSIGN_BLOCKS) {
                // Checked at the moment the drive is told to reassign: the stored record must
                // already say that a remap is under way and that one block is saved. A record
                // written only afterwards would fail here.
                EXPECT_EQ(stored(offsetof(ris, array_config.remap_data.in_progress)), 1);
                EXPECT_EQ(stored(offsetof(ris, array_config.remap_data.saved_count) + 1), 1);
                mirror.disks[0].written.erase(BAD);
                bad = false;
                return sas_answer{};
            }
            if (bad && reads_data(command) && BAD - load_be32(&command.cdb[2]) < load_be16(&command.cdb[7]))
                return sas_answer::check(UNRECOVERED_READ, BAD);
            return std::nullopt;
        });
        {
            interrupts_off lock;
            // Test Unit Ready takes 300 ms on the second disk, while its other commands are
            // answered as usual.
            mirror.disks[1].script = [](const sas_command &command) {
                return command.opcode() == SCSI_TEST_UNIT_READY ? std::optional(sas_answer{.delay_ns = 300 * NS_PER_MS})
                                                                : std::nullopt;
            };
        }

        for (int read = 0; read < 3; read++) {
            run_in_background_task([] { save_ris(); });
            // The read may only start once the other task is seen saving, or the two would not
            // overlap. The wait after the read lets that save end, so that the next round begins
            // one of its own.
            ASSERT_TRUE(eventually([] { return save_ris_busy.get(); }));
            EXPECT_TRUE(volume_holds(0, 0, mirror.data));
            ASSERT_TRUE(eventually([] { return !save_ris_busy; }));
        }
        // It doesn't matter in which of the three rounds the block was reassigned, only that it
        // has happened by now.
        EXPECT_FALSE((interrupts_off(), bad));
        EXPECT_TRUE(volume_holds(0, 0, mirror.data));
    });
}

TEST(BadBlockOfASasDrive, IsReassignedTogetherWithThoseThatTurnUpMeanwhileUnlessTheyAreTooMany)
{
    // One count fits into the remap slots and the other exceeds them.
    for (const u32 count : {3u, 9u}) {
        in_own_process([=] {
            // The drive comes upon them from the top down.
            constexpr u32 TOP = 40;
            sas_mirror mirror;
            std::vector<u32> reassigned;
            mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
                if (command.opcode() == SCSI_REASSIGN_BLOCKS) {
                    const u32 listed = load_be32(command.data.data()) / sizeof(u32);
                    // The drive refuses a list that is too short and names the next bad block
                    // below. With three bad blocks, a list of 40 is answered with 39, a list of
                    // two with 38, and a list of three is accepted.
                    if (listed < count)
                        return sas_answer::check(UNRECOVERED_READ, TOP - listed);
                    // The header takes the first four bytes, so entry i, counted from 1, begins at
                    // byte 4 * i.
                    for (u32 i = 1; i <= listed; i++)
                        mirror.disks[0].written.erase(reassigned.emplace_back(load_be32(&command.data[4 * i])));
                    return sas_answer{};
                }
                const u32 first = load_be32(&command.cdb[2]), last = first + load_be16(&command.cdb[7]) - 1;
                // With three bad blocks these are 38 to 40. A read of blocks 0 to 63 reports 40,
                // one that ends at 39 reports 39, and one that ends at 37 succeeds. After a
                // reassignment no read fails any more.
                if (reassigned.empty() && reads_data(command) && first <= TOP && last > TOP - count)
                    return sas_answer::check(UNRECOVERED_READ, std::min(last, TOP));
                return std::nullopt;
            });

            EXPECT_TRUE(volume_holds(0, 0, mirror.data));
            interrupts_off lock;
            if (count > REMAP_SLOTS) {
                // More blocks than slots can't be remapped, so the drive is failed. The data
                // checked above still reached the host.
                EXPECT_EQ(drive_params[0].init_failure_reason, FAIL_REMAP);
                return;
            }
            // The drive named them from 40 down to 38, but the accepted list is in ascending
            // order.
            EXPECT_EQ(reassigned, (std::vector{TOP - 2, TOP - 1, TOP}));
            for (const u32 block : reassigned)
                EXPECT_EQ(mirror.disks[0].written[block], mirror.disks[1].written[block]);
        });
    }
}

// A drive may accept the marking command and do nothing. The script answers with good status in
// both cases, and only a drive that obeys refuses reads afterwards, so the status alone can't tell
// mark_ure whether the block is marked.
TEST(BadBlockOfASasDrive, IsNotTakenForMarkedWhileItStillReads)
{
    for (const bool drive_obeys : {true, false}) {
        in_own_process([=] {
            sas_mirror mirror;
            bool marked = false;
            mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
                if (command.opcode() == SCSI_WRITE_LONG_10) {
                    marked = drive_obeys;
                    return sas_answer{};
                }
                return marked && reads_data(command) ? std::optional(sas_answer::check(UNRECOVERED_READ))
                                                     : std::nullopt;
            });
            in_background([&] { EXPECT_EQ(status_failed(mark_ure(0, 5)), !drive_obeys); });
        });
    }
}

// A drive without a command for it is given a sector whose check code doesn't fit. Only it knows how long those are.
TEST(BadBlockOfASasDrive, IsMarkedWithAWrongCheckCodeWhereTheDriveHasNoCommandForIt)
{
    // WRONG_LENGTH is the illegal request 0x052400 with the bit for an incorrect length added to
    // the byte of the sense key.
    constexpr u32 SECTOR_BYTES = 560, WRONG_LENGTH = 0x252400;
    in_own_process([] {
        sas_mirror mirror;
        bytes sector(SECTOR_BYTES, 0x5A);
        bool marked = false;
        mirror.script([&](const sas_command &command) -> std::optional<sas_answer> {
            const u32 length = load_be16(&command.cdb[7]);
            if (marked && reads_data(command))
                return sas_answer::check(UNRECOVERED_READ, 5);
            if (command.opcode() != SCSI_READ_LONG_10 && command.opcode() != SCSI_WRITE_LONG_10)
                return std::nullopt;
            // Any option bit in this byte is refused, so only the plain forms of the two commands
            // are left.
            if (command.cdb[1] != 0)
                return sas_answer::check(BAD_CDB_FIELD);
            // The sense data carries the length asked for minus the real one. Asking for 512 bytes
            // gives -48, from which the right length follows: 512 + 48 = 560.
            if (length != SECTOR_BYTES)
                return sas_answer::check(WRONG_LENGTH, length - SECTOR_BYTES);
            if (command.opcode() == SCSI_READ_LONG_10)
                return sas_answer{.data = sector};
            EXPECT_EQ(load_be32(&command.cdb[2]), 5u);
            sector = command.data;
            marked = true;
            return sas_answer{};
        });
        in_background([] { EXPECT_FALSE(status_failed(mark_ure(0, 5))); });
        // The sector was filled with 0x5A, and 0xA5 is that byte with all bits inverted. So more
        // than 200 bytes came back inverted.
        EXPECT_GT(std::ranges::count(sector, 0xA5), 200);
    });
}

TEST(RefusedReset, IsNoReasonToStopUnlessCommandsAreLeftAtTheDrive)
{
    for (const bool command_left : {false, true}) {
        in_own_process([=] {
            sas_mirror mirror;
            if (command_left)
                mirror.machine->expect_lockup();
            // Every reset of a drive now fails. What differs between the two cases is whether
            // another command is still outstanding at the drive then.
            PALRoot[0].CallIn.ResetTarget = [](u8, pal_handle) { return PAL_FAILURE; };
            mirror.script([=](const sas_command &command) -> std::optional<sas_answer> {
                // A read beyond the filled blocks is never answered and stays at the drive. Data
                // reads end with a transport error instead, which makes the firmware try the
                // reset.
                if (command.opcode() == SCSI_READ_10 && load_be32(&command.cdb[2]) >= FILLED_BLOCKS)
                    return sas_answer{.lost = true};
                return reads_data(command) ? std::optional(sas_answer{.transport_error = IOP_PARITY_ERROR})
                                           : std::nullopt;
            });

            const auto read = [](u64 block) {
                bytes data(BLOCK_BYTES);
                std::ignore = host::read_blocks(0, block, data);
            };
            // With nothing left at the drive, the refused reset costs only that drive: the mirror
            // delivers the data and goes on degraded.
            if (!command_left) {
                EXPECT_TRUE(volume_holds(0, 0, mirror.data));
                EXPECT_EQ(unit_cfg(0)->volume_state, VOL_DEGRADED);
                return;
            }
            thread first("first", [=] { read(2 * FILLED_BLOCKS); });
            // The lost read has to be at the drive before the second one fails, or the reset would
            // find nothing outstanding.
            msleep(100);
            thread second("second", [=] { read(0); });
            EXPECT_TRUE(mirror.machine->wait_for_log("D000 reset failed (smgr_status="));
            EXPECT_TRUE(mirror.machine->wait_for_log("LU_SMGR_RESET_TARGET_ERROR"));
        });
    }
}

TEST(Certification, ADriveThatWouldBeFailedStaysAndIsStoppedAfterItsSelfTest)
{
    for (const bool has_results : {true, false}) {
        in_own_process([=] {
            sas_disk disk;
            sas_port port;
            // Page 0x10 is the log page of self-test results. Only a drive that has it is expected
            // to be sent a self-test.
            if (has_results)
                disk.log_pages[0x10] = bytes(20);
            disk.script = [](const sas_command &command) {
                return command.opcode() == SCSI_SEND_DIAGNOSTIC ? std::optional(sas_answer{}) : std::nullopt;
            };
            port.attach(disk, 0);
            rig r({.disks = 0});
            local_nvram_contents.nvram_flags |= NVRAM_FLAG_CERTIFICATION_MODE;
            IoPathVars.all_connectors_raid = 0;
            IoPathVars.all_connectors_hba = 1;

            // No volume exists here, so the failure is reported directly, with a request from the
            // pool that names drive 0.
            in_background([] {
                const pooled_logical lreq;
                preq_struct *preq = get_physical_from_logical(lreq);
                preq->drive = preq->actual_drive = 0;
                fail_drive(0, preq, FAIL_HARDWARE_ERROR);
            });
            EXPECT_TRUE(r.logged("HD_CERT: D000 overriding failure reason 0x"));
            EXPECT_TRUE(drive_params[0].drive_present);
            EXPECT_FALSE(pal_device(0).DevState.has(DEV_FAILED));
            const auto received = [&](u8 opcode) { return (interrupts_off(), disk.received(opcode).size()); };
            // The flag counts as a number: one self-test for a drive with the results page, none
            // without. The stop comes in both cases, but later, so it is waited for.
            EXPECT_EQ(received(SCSI_SEND_DIAGNOSTIC), has_results);
            EXPECT_TRUE(eventually([&] { return received(SCSI_START_STOP_UNIT) == 1; }));
        });
    }
}

TEST(MediaErrorList, AnswersForKnownBadBlocksAndMakesRoomAtTheirExpense)
{
    in_own_process([] {
        guarded_volume v(RAID0);
        std::atomic<unsigned> reads{0};
        v.on_data_command(v.in_bay(0), [&](const ata_command &command, unsigned) {
            reads += command.is_read();
            return fault{};
        });
        // The disk's block itself is good and only the list calls it bad. A medium error without
        // any read of the disk therefore shows that the list has answered.
        log_bad_block(0, 3, 3, 1, MEF_INFO_VALID | MEF_READS_REFUSED | MEF_CANNOT_FIX);
        EXPECT_EQ(v.sense_key_of_reading(3), MEDIUM_ERROR_SENSE_KEY);
        EXPECT_EQ(reads, 0u);

        // Written again, it is read from the disk, tested in the background and forgotten.
        EXPECT_TRUE(v.write(3));
        EXPECT_TRUE(v.reads_back(0, 8));
        EXPECT_TRUE(eventually([] { return get_media_error_count() == 0; }));
        EXPECT_TRUE(v.reads_back());

        // Bad blocks that lie in no volume stay on the list.
        const u64 beyond = v.blocks_per_drive;
        log_bad_block(0, beyond, beyond, 1, MEF_INFO_VALID | MEF_CANNOT_FIX);
        // Two more than the list can hold. Drive 0's entry takes one place at first and is given
        // up when the list is full; the last two of drive 1 then find no room.
        for (u64 block = beyond; block < beyond + MEDIA_ERROR_ENTRIES + 2; block++)
            log_bad_block(1, block, block, 1, MEF_INFO_VALID);
        EXPECT_EQ(drive_params[0].media_error_count, 0u);
        EXPECT_EQ(drive_params[1].media_error_count, MEDIA_ERROR_ENTRIES);
        // The first and the last place of the message are the same, so it is logged no more than
        // once although two blocks were turned away.
        EXPECT_EQ(v.log().find("NO ROOM to log"), v.log().rfind("NO ROOM to log"));
        host::fail_drive(1);
        EXPECT_EQ(get_media_error_count(), 0u);
    });
}

TEST(MediaErrorList, TrustsABlockAgainAfterAWriteOfAnyForm)
{
    in_own_process([] {
        constexpr u64 WRITTEN = 3, OTHER = 30;
        rig r({.disks = 1});
        drive_bench bench;
        // This entry stays through all four rounds and shows that a write clears only the block it
        // covers. The other one is entered anew each time, because the write before has removed
        // it.
        log_bad_block(0, OTHER, OTHER, 1, MEF_INFO_VALID | MEF_MARKED_BAD);
        for (const u8 opcode : {SCSI_WRITE_10, SCSI_WRITE_VERIFY_10, SCSI_WRITE_16, SCSI_WRITE_VERIFY_16}) {
            log_bad_block(0, WRITTEN, WRITTEN, 1, MEF_INFO_VALID | MEF_MARKED_BAD);
            bench.run(0, block_cdb(opcode, WRITTEN, 1), 0, bytes(BLOCK_BYTES));
            EXPECT_FALSE(known_bad_block(0, WRITTEN)) << scsi_opcode_to_ascii(opcode);
            EXPECT_TRUE(known_bad_block(0, OTHER));
        }
    });
}

// In the bay behind the members. Only with this setting does a volume without redundancy get a spare at all.
void add_predictive_spare(guarded_volume &v, more_unit_bits flags = {})
{
    // Bays count from 0, so the number of members is also the first bay behind them.
    const unsigned bay = v.shape.drives;
    v.plug(bay, v.new_disk());
    ASSERT_TRUE(eventually([=] { return host::identify_drive(bay).has_value(); }));
    global_ris->ctlr.drive_cfg_flags |= DRIVE_CFG_PREDICTIVE_SPARES;
    // The present configuration is read, changed and sent back, so that everything not mentioned
    // here stays as it is. The spare has to appear in the drive count and in all three maps; for
    // bay 2 the map is 1 << 2 = 4.
    config_buffer buffer = host::sense_configuration(0);
    buffer.more_unit_flags = flags;
    buffer.controller_physical_drive_count += 1;
    buffer.spare_assignment_map = buffer.big_spare_assignment_map[0] = buffer.extended_spare_assignment_map = 1u << bay;
    host::set_configuration(0, buffer);
}

TEST(PredictedFailure, HasTheMemberCopiedToASpareWhileItServesAndThenRetired)
{
    for (const layout &shape : {RAID0, RAID1, RAID5}) {
        for (const u64 seed : seeds(2)) {
            in_own_process([&] {
                SCOPED_TRACE(shape.name);
                // Even seeds give roaming spares, odd ones ordinary spares.
                const bool roaming = seed % 2 == 0;
                guarded_volume v(shape, {.seed = seed});
                add_predictive_spare(v, roaming ? UNIT_ROAMING_SPARES : more_unit_bits{});
                global_ris->ctlr.rebuild_priority = 64;
                v.start_load();
                v.hurry_load(500);
                set_smart_trip_detected(0, 0);
                // The volume is in order before the copying starts, so waiting for VOL_OK alone
                // could succeed at once. The end of the rebuild has to be seen first.
                ASSERT_TRUE(v.wait_for_log("Ending rebuild U00"));
                ASSERT_TRUE(v.reaches(VOL_OK));
                v.run_load(20);
                v.stop_load();

                EXPECT_EQ(v.count_events(EVENT_DRIVE_FAILURE_PREDICTED), 1u);
                // The spare has taken the member's place for good in both modes, which is why
                // pulling the old disk below changes nothing.
                EXPECT_EQ(unit_cfg(0)->occupant(0), shape.drives);
                if (!roaming) {
                    EXPECT_EQ(v.failure_reason(0), FAIL_PREDICTED);
                }
                v.pull(0);
                EXPECT_TRUE(v.reads_back());
                EXPECT_EQ(v.info().state, VOL_OK);
            });
        }
    }
}

TEST(PredictedFailure, OfAMemberWithoutRedundancyLeavesItsLostBlocksUnreadableOnTheSpare)
{
    in_own_process([] {
        guarded_volume v(RAID0);
        add_predictive_spare(v);

        // In the first strip, where the volume's blocks have the disk's numbers.
        constexpr u64 LOST[] = {3, 12}, REWRITTEN = 9;
        // Each block is read once before the copying, so that its loss is already known to the
        // firmware.
        for (const u64 block : {LOST[0], LOST[1], REWRITTEN}) {
            v.in_bay(0).damage(block);
            EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
        }
        set_smart_trip_detected(0, 0);
        ASSERT_TRUE(v.wait_for_log("Starting rebuild U00"));
        // Written while the rebuild is under way, this block has good data again and must not end
        // up unreadable on the spare.
        EXPECT_TRUE(v.write(REWRITTEN));
        ASSERT_TRUE(v.wait_for_log("Ending rebuild U00"));
        ASSERT_TRUE(v.reaches(VOL_OK));

        v.pull(0);
        for (const u64 block : LOST) {
            // The spare refuses the lost blocks just as the old member did, so the host gets an
            // error and not made-up data. Writing them makes them good, and the whole volume can
            // be compared afterwards.
            EXPECT_TRUE(v.in_bay(2).is_damaged(block));
            EXPECT_EQ(v.sense_key_of_reading(block), MEDIUM_ERROR_SENSE_KEY);
            EXPECT_TRUE(v.write(block));
        }
        EXPECT_TRUE(v.reads_back());
    });
}

TEST(ManualRebuild, WaitsForTheHostsWordAlsoForADriveThatWasUnfailed)
{
    in_own_process([] {
        guarded_volume v(RAID5);
        IoPathVars.more_cfg_flags |= MORE_CFG_MANUAL_REBUILD;
        host::fail_drive(2);
        // Writing the whole volume while disk 2 is out makes its contents stale, so after it is
        // taken back it needs a full rebuild.
        ASSERT_TRUE(v.write(0, v.blocks()));
        in_background([] { EXPECT_EQ(unfail_drive(1), STATUS_INVALID); });
        in_background([] { EXPECT_EQ(unfail_drive(2), STATUS_GOOD); });

        // Five seconds in which a rebuild would start if it didn't wait for the host's command.
        msleep(5000);
        EXPECT_EQ(v.info().state, VOL_NEEDS_REBUILD);
        EXPECT_TRUE(v.reads_back());
        EXPECT_TRUE(ok(host::bmic_write(BMIC_START_REBUILD, {})));
        ASSERT_TRUE(v.reaches(VOL_OK));
        EXPECT_TRUE(v.is_redundant());
    });
}

TEST(ManualRebuild, ThatLosesItsSourceCanBeStartedAgainFromAnother)
{
    in_own_process([] {
        guarded_volume v(TRIPLE_MIRROR, {.spares = 1});
        IoPathVars.more_cfg_flags |= MORE_CFG_MANUAL_REBUILD;
        // The spare's first data command pulls disk 1 once it is done. The later ones take a
        // second each, so the rebuild is still far from its end when its source goes.
        v.on_data_command(v.in_bay(3), [&](const ata_command &, unsigned number) {
            return number == 0 ? fault{.after = [&] { v.pull(1); }} : fault{.delay_ns = NS_PER_SECOND};
        });
        v.pull(0);
        ASSERT_TRUE(v.reaches(VOL_NEEDS_REBUILD));
        EXPECT_TRUE(ok(host::bmic_write(BMIC_START_REBUILD, {})));
        ASSERT_TRUE(v.wait_for_log("Ending rebuild U00 D003 status=0x10"));

        ASSERT_TRUE(v.reaches(VOL_NEEDS_REBUILD, 10));
        msleep(5000);
        EXPECT_TRUE(ok(host::bmic_write(BMIC_START_REBUILD, {})));
        // Disks 0 and 1 are gone and there is one spare, so two copies of three is the best that
        // can be reached. Pulling disk 2 then leaves the spare alone to prove that its copy is
        // complete.
        ASSERT_TRUE(v.reaches(VOL_DEGRADED));
        v.pull(2);
        EXPECT_TRUE(v.reads_back());
    });
}

TEST(IdleSpare, IsSpunDownAndWokenWhenItIsNeeded)
{
    in_own_process([] {
        guarded_volume v(RAID5, {.spares = 1});
        const drive_parms &spare = drive_params[v.shape.drives];
        ASSERT_TRUE(eventually([&] { return spare.drive_spin_state == DRIVE_SPUN_DOWN; }, 300));
        EXPECT_EQ(drive_params[0].drive_spin_state, DRIVE_SPINNING);

        v.pull(0);
        ASSERT_TRUE(v.reaches_state_with_spare());
        // Five minutes without load: now that the spare serves in the volume, idleness must not
        // stop it again.
        msleep(300'000);
        EXPECT_EQ(spare.drive_spin_state, DRIVE_SPINNING);
        EXPECT_TRUE(v.is_redundant());
    });
}

TEST(HighRebuildPriority, HoldsTheHostBackInWindowsButNeverForGood)
{
    for (const u64 seed : seeds(1)) {
        in_own_process([=] {
            guarded_volume v(RAID1, {.seed = seed, .spares = 1, .blocks_per_drive = 24 * 2048});
            global_ris->ctlr.rebuild_priority = 118;
            std::atomic<bool> window_seen{false};
            v.on_data_command(v.in_bay(2), [&](const ata_command &command, unsigned) {
                // Looked at with each data command to the spare, for drive 1, the source of the
                // rebuild. Once seen, a window stays noted.
                window_seen = window_seen || is_disk_io_quiesced_for_rebuild(1);
                // Only commands of 2048 blocks are slowed, by 700 ms each. This draws the rebuild
                // out without holding up the host's smaller writes at the spare.
                return fault{.delay_ns = command.blocks() == 2048 ? 700 * NS_PER_MS : 0};
            });
            v.start_load();
            v.pull(0);
            ASSERT_TRUE(v.reaches(VOL_REBUILDING));
            ASSERT_TRUE(eventually([] { return drive_params[1].rebuild_queue_depth == 4; }));
            EXPECT_NE(v.console("show bkgnd").find("Implemented Quiesce"), std::string::npos);
            // These commands have to complete while the host is being held back, so each window
            // must end.
            v.run_load(100);
            ASSERT_TRUE(v.reaches_state_with_spare());
            v.stop_load();

            EXPECT_TRUE(window_seen);
            EXPECT_TRUE(eventually([] { return drive_params[1].rebuild_queue_depth == 0; }));
            EXPECT_TRUE(v.is_redundant());
        });
    }
}

}  // namespace
}  // namespace tarvo::test
