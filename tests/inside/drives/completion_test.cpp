// How requests end: from many processors at once, with errors, and never.
#include "firmware/bkgnd/heartbeat.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/timeouts.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/rtc.h"
#include "host/management.h"
#include "tests/inside/drive_bench.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

// Inside this namespace the name hides the function ending of the bench's header. Both fields are
// atomic because a completion on another processor fills them, and a status of -1 means that none
// has come yet.
struct ending {
    std::atomic<int> calls{0};
    std::atomic<int> status{-1};
};

// The status is stored before the call is counted. Unlike the bench's callback it returns
// CALLBACK_CONTINUE, and the test checks that the request gets back to its pool all the same.
callback_result note_ending(logical_request *, void *record, request_status status)
{
    static_cast<ending *>(record)->status = status.bits;
    static_cast<ending *>(record)->calls++;
    return CALLBACK_CONTINUE;
}

// Each part ends on a processor of its own, just after that has left the Complete task a block to free.
void end_side_by_side(logical_request *lreq, std::span<const request_status> statuses)
{
    // The count has to be final, and every part allocated, before the first thread starts, since a
    // part may complete at once.
    lreq->physical_count = statuses.size();
    std::vector<preq_struct *> parts;
    for (const request_status status : statuses) {
        preq_struct *part = parts.emplace_back(alloc_or_get_physical_request(lreq));
        part->originator_code = ORIG_TRANSFER;
        part->driver_status = status;
    }

    std::vector<thread> processors;
    for (preq_struct *part : parts)
        processors.emplace_back("completing", [part] {
            queue_free_lpram(__mem_alloc(MEM_LPRAM, MEM_NO_WAIT, sizeof(void *)));
            // Zero to two microseconds, so that the parts end in a different order from round to
            // round.
            udelay(random_below(3));
            physical_request_complete(part);
        });
}

// Good parts complete inline and others in the Complete task, so the last of a request can be either. Nothing follows
// a request until it has ended, so a wake-up that is lost stays lost.
TEST(Completion, EachRequestEndsOnceWithItsWorstStatusWhoeverComesLast)
{
    // A failure outweighs a recovery and a recovery outweighs a good end, wherever the part stands
    // in the list. long_list is false where it is left out.
    const struct {
        std::vector<request_status> parts;
        request_status status;
        bool long_list;
    } cases[] = {
        {{STATUS_GOOD, STATUS_GOOD, STATUS_GOOD}, STATUS_GOOD},
        {{STATUS_GOOD, STATUS_GOOD}, STATUS_GOOD, true},
        {{STATUS_FAILED, STATUS_GOOD}, STATUS_FAILED},
        {{STATUS_GOOD, STATUS_RECOVERED, STATUS_GOOD}, STATUS_RECOVERED},
        {{STATUS_GOOD, STATUS_FAILED, STATUS_RECOVERED}, STATUS_FAILED},
    };

    for (const u64 seed : seeds(3)) {
        in_own_process([&] {
            rig r({.disks = 0, .seed = seed});
            // The start's own chores are let through first, because the free counts taken next are
            // what every round is measured against.
            msleep(FIRST_CHORES_MS);
            const u32 free_logicals = IoPathVars.free_logicals, free_physicals = physical_requests_available();

            // 500 rounds over five cases give each case a hundred races.
            for (unsigned round = 0; round < 500; round++) {
                const auto &each = cases[round % count_of(cases)];
                const u32 lists_freed = lreq_sg_free_count;
                ending ended;
                logical_request *lreq = alloc_logical_request();
                lreq->status = STATUS_GOOD;
                lreq->callback = note_ending;
                lreq->private_data = &ended;
                // One element more than fits in the request itself, so the list is an allocation
                // of its own that the completion has to free. lreq_sg_free_count must then rise by
                // one, and by none in the other cases.
                if (each.long_list) {
                    lreq->sg_count = INLINE_SG_ELEMENTS + 1;
                    lreq->sg = mem_alloc_zeroed<sg_element>(MEM_LPRAM, MEM_NO_WAIT, lreq->sg_count);
                }

                end_side_by_side(lreq, each.parts);
                // Waits for the request to be back in its pool and for the deferred blocks to be
                // freed. This also keeps ended alive until the callback is done with it, and the
                // next round's counts exact.
                ASSERT_TRUE(eventually(
                    [&] { return IoPathVars.free_logicals == free_logicals && IoPathVars.deferred_free_lpram.empty(); },
                    1));
                ASSERT_EQ(ended.calls, 1);
                ASSERT_EQ(ended.status, each.status.bits);
                ASSERT_EQ(lreq_sg_free_count - lists_freed, each.long_list);
            }
            // Compared once after all rounds, so a single part lost in any of them shows.
            EXPECT_EQ(physical_requests_available(), free_physicals);
        });
    }
}

TEST(Completion, ACommandThatFailsOrIsLostIsSentAgain)
{
    using machine::fault;
    // times is how many tries go wrong. Two link errors make three tries, and one lost command
    // makes two.
    const struct {
        fault::kind_type kind;
        int times;
        const char *logged;
    } mishaps[] = {{fault::link_error, 2, ""}, {fault::lost, 1, "D001 p0: reset succeeded"}};

    for (const u64 seed : seeds(2)) {
        in_own_process([&] {
            rig r({.disks = 2, .seed = seed});
            const unsigned unit = host::create_volume({.drives = {0, 1}, .strip_blocks = 16});
            ASSERT_TRUE(ok(host::rescan()));

            for (const auto &mishap : mishaps) {
                std::atomic<int> tries{0};
                r.disk(1).on_command([&](const machine::ata_command &command) {
                    // The order of the conditions matters: tries goes up only for writes below
                    // block 64, so other commands to this disk are not counted.
                    const bool hit = command.is_write() && command.lba < 64 && tries++ < mishap.times;
                    return fault{hit ? mishap.kind : fault::none};
                });

                // The seed is the kind of mishap, so each round writes other data and blocks left
                // from the round before cannot pass for it.
                const bytes data = random_blocks(32, mishap.kind);
                EXPECT_TRUE(ok(host::write_blocks(unit, 0, data)));
                // The hook refers to tries, which ends with this round, so it goes before the
                // volume is read back.
                r.disk(1).on_command(nullptr);
                EXPECT_EQ(tries, mishap.times + 1);
                EXPECT_TRUE(r.logged(mishap.logged));
                EXPECT_TRUE(volume_holds(unit, 0, data));
            }
        });
    }
}

// Without the Error task, so that only the retries of the completion itself are seen.
[[nodiscard]] request_status read_without_recovery(unsigned drive)
{
    const sector_buffer buffer = XRRAM_buffer(1);
    logical_request *logical = get_thread_logical();
    // The request belongs to the calling thread, which is why the tests call this from in_task.
    // Its type is set before the command is made, and INTERNAL_KEEP_REQUEST_TYPE tells the command
    // to leave it so.
    logical->request_type = RT_RAW_ERRORS;
    preq_struct *physical = get_physical_from_logical(logical);
    // Two seconds, so that a lost command is aborted soon. The check for age=1 or age=2 in the log
    // depends on it.
    physical->timeout_value = 2;
    return internal_command_wait({.op = internal_op(SCSI_READ_10).with(INTERNAL_KEEP_REQUEST_TYPE),
                                  .drive = u16(drive),
                                  .buffer = buffer,
                                  .length = BLOCK_BYTES,
                                  .logical = logical,
                                  .physical = physical});
}

TEST(Completion, TheDrivesAnswerDecidesHowOftenACommandIsTried)
{
    // More refusals than any case has tries, so such a drive never gives in.
    constexpr int ALWAYS = 99;
    const sas_answer aborted = sas_answer::check(0x0B4700), queue_full = {.status = SCSI_STATUS_TASK_SET_FULL};
    // times is how often the drive gives the answer before it serves the read, and tries is how
    // many reads it must see. An aborted command gets three tries in all: two errors still end
    // well, a lasting one does not. A full queue is held to the same three while nothing else is
    // outstanding, but with another command at the drive seven refusals are survived and the
    // eighth try succeeds. Time-outs and the sanitize are not tried again.
    const struct {
        const char *name;
        sas_answer answer;
        int times, others_outstanding;
        int tries;
        bool succeeds;
    } cases[] = {
        {"a passing error", aborted, 2, 0, 3, true},
        {"a lasting error", aborted, ALWAYS, 0, 3, false},
        {"a time-out in the port", {.transport_error = IOP_COMMAND_TIMEOUT}, ALWAYS, 0, 1, false},
        {"a full queue with nothing in it", queue_full, ALWAYS, 0, 3, false},
        {"a full queue", queue_full, 7, 1, 8, true},
        {"no answer, until it is aborted", {.lost = true}, 1, 0, 1, false},
        {"a sanitize in progress", sas_answer::check(0x02041B), ALWAYS, 0, 1, false},
    };

    in_own_process([&] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);

        for (const auto &each : cases) {
            int tries = 0;
            locked([&] {
                disk.script = [&](const sas_command &command) {
                    // Only READ(10) is counted and answered this way. Whatever else the firmware
                    // sends gets the disk's normal answer.
                    return command.opcode() == SCSI_READ_10 && tries++ < each.times ? std::optional(each.answer)
                                                                                    : std::nullopt;
                };
            });
            in_task([&] {
                // Makes the firmware believe that another command is at the drive. The same number
                // is taken off afterwards, or the drive would never look idle again.
                pdd[0].pdd_outstanding += each.others_outstanding;
                EXPECT_EQ(status_succeeded(read_without_recovery(0)), each.succeeds) << each.name;
                pdd[0].pdd_outstanding -= each.others_outstanding;
            });
            // The script holds references to tries and each, so it is removed before they go.
            locked([&] { disk.script = nullptr; });
            EXPECT_EQ(tries, each.tries) << each.name;
        }
        // These lines come from the lost command: an abort brings it back after one or two ticks
        // of the clock, and the drive is not reset.
        EXPECT_TRUE(r.logged("ABORT SUCCEEDED"));
        EXPECT_TRUE(r.logged("reset=0 age=1.") || r.logged("reset=0 age=2."));
        EXPECT_FALSE(r.logged("RESET DEVICE"));
    });
}

// With nothing left at the drive, no later completion sends what waits in its queue.
TEST(Completion, ACommandThatAFullDriveNeverTakesDoesNotHoldUpTheNext)
{
    in_own_process([] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        // Declared after the rig and so destroyed before it, while the firmware can still finish
        // what the bench waits for.
        drive_bench bench;
        locked([&] {
            // With a depth of one, the second read has to wait in the queue until the first is off
            // the drive.
            drive_params[0].qdepth_limit = 1;
            disk.script = [](const sas_command &command) {
                // Byte 5 is the lowest byte of the block number in a READ(10), so block 1 is
                // always refused and block 2 never.
                const bool refused = command.opcode() == SCSI_READ_10 && command.cdb[5] == 1;
                return refused ? std::optional(sas_answer{.status = SCSI_STATUS_TASK_SET_FULL}) : std::nullopt;
            };
        });

        const u64 start_ns = clock_ns();
        const drive_command &refused = bench.read(0, 1), &next = bench.read(0, 2);
        EXPECT_EQ(bench.wait(refused).scsi_status, SCSI_STATUS_TASK_SET_FULL);
        EXPECT_EQ(bench.wait(next).ended, ENDED_WELL);
        // One second for both, far below the bench's time-out of 20, so a read that only a
        // time-out sets free does not pass.
        EXPECT_LT(clock_ns() - start_ns, NS_PER_SECOND);
        locked([&] { disk.script = nullptr; });
    });
}

TEST(TimeOuts, EachMeasureThatDoesNotBringACommandBackIsFollowedByAStrongerOne)
{
    // Who runs the drive decides what follows a failed abort: a device reset, or the milder abort
    // of the task set. Only if that one does not help either is the nexus reset.
    const struct {
        bool host_runs_drive, task_set_abort_works;
        const char *last_measure, *result;
    } cases[] = {
        {false, true, ": RESET DEVICE", "D000 p0: reset succeeded"},
        {true, true, ": ABORT TASK SET", "D000 p0: AbortTaskSet succeeded"},
        {true, false, ": IT NEXUS RESET DEVICE", "D000 p0: ITNexusReset succeeded"},
    };

    for (const auto &each : cases) {
        in_own_process([&] {
            sas_disk disk;
            sas_port port;
            port.attach(disk, 0);
            rig r(NO_SATA_DISKS);

            locked([&] {
                // Loses the first read only. The flag lives in the script itself, so later reads
                // are answered.
                disk.script = [lose = true](const sas_command &command) mutable {
                    const bool lost = command.opcode() == SCSI_READ_10 && std::exchange(lose, false);
                    return lost ? std::optional(sas_answer{.lost = true}) : std::nullopt;
                };
                pal_call_ins &calls = PALRoot[0].CallIn;
                // Aborting the single command fails in every case, which forces the next measure.
                calls.AbortTask = [](u8, pal_handle, u16, pal_phy_req *) { return PAL_FAILURE; };
                if (!each.task_set_abort_works)
                    calls.AbortTaskSet = [](u8 root, pal_handle handle, u16) {
                        PAL_API_SetDeviceState(root, handle, TM_TASK_SET_ABORTED);
                        return PAL_SUCCESS;
                    };
            });
            in_task([&] {
                // Changed only around the read and put back before the rig is taken down.
                IoPathVars.all_connectors_hba = each.host_runs_drive;
                EXPECT_TRUE(status_failed(read_without_recovery(0))) << each.last_measure;
                IoPathVars.all_connectors_hba = false;
            });
            // The order is checked as well as the text: first the failed abort, then the stronger
            // measure, then its result.
            EXPECT_TRUE(logged_in_order(r, {"ABORT COMMAND", "ABORT FAILED", each.last_measure, each.result}));
            EXPECT_FALSE(r.logged("RE-RESET"));
        });
    }
}

TEST(TimeOuts, AResetThatNeverEndsIsTriedTwiceMoreAndThenTheDriveIsFailed)
{
    in_own_process([] {
        // Static, because the function that replaces ResetTarget is a plain function pointer and
        // cannot capture a local.
        static std::atomic<int> resets;
        sas_disk disk;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        msleep(FIRST_CHORES_MS);

        // The replacement accepts each reset and never reports its end. The tick is read under the
        // same lock as the first reset, so both belong to the same second.
        const u32 start = locked([] {
            PALRoot[0].CallIn.ResetTarget = [](u8, pal_handle) {
                resets++;
                return PAL_SUCCESS;
            };
            (void)PAL_API_ResetDevice(0, PAL_ACTIVE_PATH);
            return one_sec_tick.get();
        });
        ASSERT_TRUE(eventually([] { return pal_device(0).DevState.has(DEV_FAILED); }, 60));
        // The one asked for above and two more. At about 27 seconds in all, each has some nine
        // seconds before it is given up.
        EXPECT_EQ(resets, 3);
        EXPECT_NEAR(one_sec_tick - start, 27, 1);
    });
}

TEST(TimeOuts, ABusResetThatTakesOverDoesNotBringBackADriveThatHasLeft)
{
    in_own_process([] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);
        msleep(FIRST_CHORES_MS);

        locked([] {
            bus_reset_delay_counter[0] = 5;
            // The drive wants a reset and has been removed at once. The bus reset may clear the
            // first flag but has to leave the second.
            pal_device(0).DevState |= DEV_RESET_WANTED | DEV_REMOVED;
            reset_drive = 1;
        });
        // Long enough for at least one tick of a one-second clock.
        msleep(1500);
        locked([] {
            EXPECT_EQ(pal_device(0).DevState.get().bits, DEV_REMOVED.bits);
            // The state was set by hand, so it is cleared by hand before the rig goes down.
            pal_device(0).DevState.clear();
            bus_reset_delay_counter[0] = 0;
        });
    });
}

// At namespace scope because the callback that fills it has no captures.
std::vector<std::pair<u32, int>> expiries;  // the second, and the request's number

TEST(TimeOuts, ExpireAtTheirSecondInTheOrderOfArming)
{
    in_own_process([] {
        // Zero seconds expires at the next tick, like one second, but ahead of it: request 4 comes
        // before 1 and 6. Requests with the same time keep the order of arming, as 0 and 3 do.
        constexpr u32 seconds[] = {3, 1, NO_TIMEOUT_SECONDS, 3, 0, 2, 1, 2};
        rig r({.disks = 1});
        std::vector<preq_struct> requests(count_of(seconds));

        u32 start;
        {
            // No tick can come between two armings, so all times count from the same start.
            interrupts_off lock;
            start = one_sec_tick;
            for (u8 i = 0; i < requests.size(); i++) {
                requests[i].drive = i;
                requests[i].timed_stamp = NOT_TIMED;
                set_timeout_callback(&requests[i], seconds[i], [](preq_struct *preq) {
                    expiries.emplace_back(one_sec_tick, preq->drive);
                    // The callback takes its own request off the timer, and each number is then
                    // expected just once.
                    cancel_timeout_callback(preq);
                });
            }
            // Cancelled before it could expire, so request 5 must not turn up although its time
            // was two seconds.
            cancel_timeout_callback(&requests[5]);
        }

        msleep(4500);
        interrupts_off lock;
        const std::vector<std::pair<u32, int>> expected = {{start + 1, 4}, {start + 1, 1}, {start + 1, 6},
                                                           {start + 2, 7}, {start + 3, 0}, {start + 3, 3}};
        EXPECT_EQ(expiries, expected);
        // Request 2 has no time-out and never expired. It is cancelled before the vector that
        // holds it is freed.
        cancel_timeout_callback(&requests[2]);
    });
}

TEST(TimeOuts, ARequestThatTwoResetsDoNotBringBackStopsTheController)
{
    in_own_process([] {
        // Declared before the rig so that it outlives the firmware, whose timer holds a pointer to
        // it. It is never sent to a drive, so no reset can bring it back.
        preq_struct request{.timed_stamp = NOT_TIMED};
        rig r({.disks = 1});
        // Has to come before the time-out, because the last step stops the controller.
        r.expect_lockup();
        const u32 expiry = one_sec_tick + 2;
        set_timeout_callback(&request, 2, timeout_handler_stage1_abort);

        // Seconds after the expiry, not after the step before. The resets follow at 3 and 10 and
        // the stop at 28, so the gaps are 3, 7 and 18 seconds.
        const std::pair<const char *, u32> steps[] = {
            {": RESET DEVICE", 3}, {": RE-RESET DEVICE", 10}, {"=LU_SMGR_RESET_TARGET_ERROR", 28}};
        for (const auto &[text, after_seconds] : steps) {
            ASSERT_TRUE(r.wait_for_log(text, 30)) << text;
            EXPECT_EQ(one_sec_tick, expiry + after_seconds) << text;
        }
    });
}

}  // namespace
}  // namespace tarvo::test
