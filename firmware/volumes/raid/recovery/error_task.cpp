// The Error task. For each failed drive request it goes as far as it must: retry, regenerate the data from redundancy,
// repair the block, fail the drive.
//
// It works on one request at a time, with requests and buffers of its own, because the pools may be empty until the
// failed request has ended. For the same reason it never waits for a stripe lock, whose holder may be further back in
// `recover_q`: the request goes to the end of the queue instead. Data is regenerated or repaired only while its stripe
// is locked. A block whose data is lost stays unreadable, so that no read is answered with something else. A write that
// a member has missed is not reported good while that member stays in its volume. Every request leaves through
// `to_completion_task`, and STATUS_RETRY in its status says that its logical request may start over.
#include "firmware/volumes/raid/recovery/error_task.h"

#include <algorithm>
#include <optional>

#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/drives/core/complete_task.h"
#include "firmware/drives/core/request_retry.h"
#include "firmware/drives/core/stripe_lock.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/physical_pool.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/requests/scsi_opcodes.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/parity/parity_regen.h"
#include "firmware/volumes/raid/recovery/chkblk.h"
#include "firmware/volumes/raid/recovery/error_log.h"
#include "firmware/volumes/raid/recovery/regen_reads.h"
#include "firmware/volumes/raid/recovery/regenerate.h"
#include "firmware/volumes/raid/recovery/remap.h"
#include "firmware/volumes/raid/recovery/retry.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/write_hold.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

list_queue<&preq_struct::next_recover> recover_q;

preq_struct *recover_physical;
preq_struct *regen_request[MAX_DRIVES];
u8 *recovery_buffer_address;
u8 *recovery_read_address;
u32 recovery_read_buffer_size;
u8 *recovery_non_xor_buffer;
preq_struct *ure_physical_block_request;
u8 *ure_recovery_phys_block_buffer;
u8 recover_status;
shared<preq_struct *> active_recover_request;
shared<u32> active_recover_start_time;
shared<preq_struct *> last_failed_request;
shared<u32> recover_requests_total;

namespace {

constexpr u32 SMALL_BUFFER_BLOCKS = 6;

// Hosts wait for what is in the task's queue. A search that has taken this long gives way to other volumes, and a task
// that has been busy for this long looks for no further bad blocks behind one that it has repaired.
constexpr u32 LEISURE_TICKS = 5 * TICKS_PER_SECOND;

u32 busy_since;
u8 latest_unit;  // that of the request under recovery, or of the last one

// What becomes of the request if recovery doesn't make it good.
enum class next_step : u8 {
    settle_here,  // a write is tried once more, and costs its drive if that fails
    start_over,   // nothing else can be done here: its logical request may start over
    come_again,   // its stripe, or the record, is busy: it goes to the end of the queue
};

// The request under recovery, and what has been done for it so far.
struct recovery {
    preq_struct *failed;
    logical_request *logical;
    logical_data *volume;  // null when it serves none
    unsigned drive;
    u16 hot_plugs;  // of the drive when its recovery began

    bool stripe_locked;
    u16 lock_id;
    bool done_if_drive_fails;            // a write that the other members have taken
    std::optional<remap_result> repair;  // of the latest bad block
    next_step next = next_step::settle_here;

    bool succeeded() const { return status_succeeded(failed->driver_status); }
    bool volume_failed() const { return volume->volume_state == VOL_FAILED; }

    bool is_for_host_write() const
    {
        return failed->originator_code == ORIG_HOST_IO &&
               (logical->command == BMIC_WRITE || logical->command == BMIC_WRITE_TO_MEDIA);
    }

    bool is_done_without_drive() const
    {
        return done_if_drive_fails && !volume_failed() && volume->drive_state[drive] == MEMBER_FAILED;
    }

    // If the drive that failed the request has left, another disk may be in its bay, or arriving there, and must not be
    // failed in its stead.
    bool drive_has_left() const
    {
        return volume->drive_state[drive] == MEMBER_FAILED || drive_params[drive].hot_plugs != hot_plugs;
    }
};

u8 *keep_transfer_memory(u32 blocks)
{
    xrram_desc *descriptor;
    return XRRAM_Alloc(blocks, &descriptor);
}

// The first request in `recover_q` that is for another volume than the latest stands behind this one.
preq_struct *last_before_other_volumes()
{
    assert_interrupts_off();
    preq_struct *last = nullptr;
    while (recover_q.after(last) && recover_q.after(last)->logical->unit == latest_unit)
        last = recover_q.after(last);
    return last;
}

// Volumes take turns, lest one with a slow drive hold up the others.
preq_struct *next_failed_request()
{
    interrupts_off lock;
    preq_struct *preq = recover_q.remove_after(last_before_other_volumes());
    if (!preq)
        preq = recover_q.pop_front();
    if (preq)
        latest_unit = preq->logical->unit;
    active_recover_request = preq;
    return preq;
}

bool is_verify_command(const preq_struct *preq)
{
    return preq->cdb[0] == SCSI_VERIFY_10 || preq->cdb[0] == SCSI_VERIFY_16;
}

bool names_blocks(const preq_struct *preq)
{
    return is_read_command(preq) || is_write_command(preq) || is_verify_command(preq);
}

// Host I/O and commands that read, write or verify blocks are recovered. Any other command of the firmware's own is
// repeated only when a bus reset or an abort has swept it away.
bool is_recoverable(const preq_struct *preq)
{
    if (preq->actual_drive >= MAX_DRIVES || preq->originator_code == ORIG_PASS_THROUGH)
        return false;
    return preq->originator_code == ORIG_HOST_IO || names_blocks(preq) || preq->iop_error == IOP_BUS_RESET ||
           preq->iop_error == IOP_UNSOLICITED_ABORT;
}

bool hold_stripe(recovery &r)
{
    if (!r.stripe_locked && regen_lock_stripe(r.failed, r.logical->unit, &r.stripe_locked, &r.lock_id))
        r.next = next_step::come_again;
    return r.next != next_step::come_again;
}

// One of the reads of a parity update has failed for good. The update can go on without it if the parity is made
// another way, so the read is called recovered and the head of the waiting writes is marked. After a medium error the
// mark is RECOVER_OPERATION, and `regen_parity_strip` makes the parity sector by sector. After any other it is
// RECOVER_OPERATION_POTENTIAL, which has the logical request start over, unless another read raises it.
void let_parity_write_go_ahead(const recovery &r)
{
    preq_struct *write = r.failed->sequence;
    if (!r.is_for_host_write() || r.volume_failed() || !has_parity(r.volume) || !is_read_command(r.failed) || !write ||
        !is_write_command(write))
        return;

    const bool unreadable = get_sense_info(r.failed).key == SENSE_MEDIUM_ERROR;
    if (write->operation_type == DISK_OPERATION) {
        write->operation_type = unreadable ? RECOVER_OPERATION : RECOVER_OPERATION_POTENTIAL;
        UART_Print(0, "QPSR: URE overwrite handling triggered.\n");
    } else if (write->operation_type < RECOVER_OPERATION) {
        return;
    } else if (unreadable) {
        write->operation_type = RECOVER_OPERATION;
    }
    r.failed->driver_status = STATUS_RECOVERED;
}

// Only the host's requests get their data from the other members: background work wants to know of the error.
void regenerate(recovery &r)
{
    if (r.failed->originator_code == ORIG_HOST_IO) {
        if (!hold_stripe(r))
            return;
        if (!is_verify_command(r.failed))
            raid_api[r.volume->fault_tolerance_mode].regenerate_request(r.failed, r.logical->unit, r.volume,
                                                                        &r.done_if_drive_fails);
    }
    if (r.succeeded() || is_write_command(r.failed) || r.volume_failed())
        return;
    if (r.failed->iop_error == IOP_NOT_SENT)
        let_parity_write_go_ahead(r);
    else
        r.next = next_step::start_over;
}

bool is_strict_recovered_error(const recovery &r, const sense_info &sense)
{
    return sense.key == SENSE_RECOVERED_ERROR && (r.logical->request_type & RT_STRICT_READ);
}

bool blames_a_block(const recovery &r, const sense_info &sense)
{
    if (r.failed->iop_error != IOP_SCSI_STATUS)
        return false;
    if ((sense.key == SENSE_MEDIUM_ERROR || is_strict_recovered_error(r, sense)) && remappable_media_error(sense.asc))
        return true;
    return (sense.key == SENSE_ABORTED_COMMAND && sense.asc == ASC_UNRECOVERED_READ_ERROR) ||
           remappable_track_error(r.drive, sense.key, sense.asc, sense.ascq);
}

void set_read_ahead(unsigned drive, bool on)
{
    drive_params[drive].disable_read_ahead = !on;
    configure_drive_cache(drive, recovery_non_xor_buffer);
}

// Reads and throws the data away. The drive's answer is left in recover_physical.
bool is_unreadable(unsigned drive, u64 block, u32 count = 1)
{
    const request_status status = internal_command_wait(
        recovery_command(read_opcode(block, count), drive, block, recovery_read_address, count * BLOCK_BYTES));
    const sense_info sense = get_sense_info(recover_physical);
    return status_failed(status) && sense.key == SENSE_MEDIUM_ERROR && sense.asc == ASC_UNRECOVERED_READ_ERROR;
}

bool other_volumes_wait()
{
    interrupts_off lock;
    return recover_q.after(last_before_other_volumes());
}

// Reads the request's blocks one at a time, for a drive that hasn't said which one it is, or can't be trusted to. A
// slow drive can take half an hour for all of them, so other volumes and background work needn't wait for the end. A
// write does: it would come upon the block again, and be refused. So its search goes on where it has given way, and
// reads a block each time, as what it gives way to may be waiting for this write.
u64 search_unreadable_block(recovery &r)
{
    u64 first, found = NO_BLOCK;
    u32 count;
    scsi_cdb_to_lba(r.failed->cdb, &first, &count);

    set_read_ahead(r.drive, false);
    const u32 begun = OS_time_get();
    for (u32 &readable = r.failed->readable_blocks; readable < count;) {
        if (is_unreadable(r.drive, first + readable)) {
            found = first + readable;
            break;
        }
        readable++;
        if (background_task_is_awaited() || (OS_time_get() - begun > LEISURE_TICKS && other_volumes_wait())) {
            if (!r.succeeded() && r.is_for_host_write() && !threads_should_stop)
                r.next = next_step::come_again;
            break;
        }
    }
    if (found != NO_BLOCK) {
        set_sense_information(r.failed, found);
        sob_alert("PR 0x%08lx D%03u Unrecovered read LBA=0x%lX\n", address_of(r.failed), r.drive, found);
    }
    set_read_ahead(r.drive, true);
    return found;
}

u64 locate_bad_block(recovery &r, const sense_info &sense)
{
    const bool doubtful = !sense.valid || sense.key == SENSE_ABORTED_COMMAND ||
                          (pal_device(r.drive).DeviceType == PAL_DEV_SATA && (r.logical->request_type & RT_REPEATED));
    const bool reads = is_read_command(r.failed) || is_verify_command(r.failed);
    if (doubtful && reads && sense.asc == ASC_UNRECOVERED_READ_ERROR && sense.ascq != ASCQ_KNOWN_BAD_BLOCK)
        return search_unreadable_block(r);
    return sense.valid ? sense.information : NO_BLOCK;
}

// A block whose data is gone for good stays unreadable: a repair would put something else in its place.
bool may_repair(const recovery &r, const sense_info &sense)
{
    const member_state_code state = r.volume->drive_state[r.drive];
    if ((state != MEMBER_OK && state != MEMBER_REBUILD) || !names_blocks(r.failed))
        return false;
    return !is_read_command(r.failed) || is_redundant(r.volume) || r.succeeded() || is_strict_recovered_error(r, sense);
}

bool are_unreadable(unsigned drive, u64 first, u64 end)
{
    while (first != end && is_unreadable(drive, first))
        first++;
    return first == end;
}

// Gives the drive as much of a write as it takes. A drive with large physical sectors may refuse to write part of one
// that it can't read, and all else that comes with it. The rest has to fit the parity or the other copies, and nothing
// old can be read in place of what is unreadable. False when the drive has missed more than that.
bool takes_all_but_unreadable(const recovery &r)
{
    u64 first;
    u32 count;
    scsi_cdb_to_lba(r.failed->cdb, &first, &count);

    const u64 end = first + count, sector_blocks = u64{1} << drive_params[r.drive].physical_block_size_shift_factor;
    for (u64 next; first != end; first = next) {
        next = std::min(first - first % sector_blocks + sector_blocks, end);
        const u32 blocks = static_cast<u32>(next - first);
        if (status_failed(retry_part_of_write(r.failed, recover_physical, first, blocks)) &&
            !are_unreadable(r.drive, first, next))
            return false;
    }
    return true;
}

// A member that has missed a write must not stay in its volume. But over a few unreadable blocks no volume is to lose
// all of its data, nor a disk that would not help.
bool may_stay(const recovery &r)
{
    return is_write_command(r.failed) && (r.repair == REMAP_DATA_LOST || !can_do_without(r.volume, r.drive)) &&
           takes_all_but_unreadable(r);
}

void give_up_drive(recovery &r, failure_reason reason)
{
    if (!r.drive_has_left() && !may_stay(r))
        fail_drive(r.drive, recover_physical, reason);
    if (!is_redundant(r.volume))
        r.failed->driver_status = STATUS_FAILED;
    else if (r.is_done_without_drive())
        r.failed->driver_status = STATUS_RECOVERED;
}

void write_repaired_block_again(recovery &r)
{
    if (status_succeeded(retry_request(r.failed, recover_physical))) {
        r.failed->driver_status = STATUS_RECOVERED;
        return;
    }
    // The status decides, not the outcome: an error that was only a remark needs no retry to count as success.
    (void)process_errors(r.failed, r.volume, recover_physical);
    if (!r.succeeded()) {
        mp_add(r.drive, MP_REMAP_WRITE_ERRORS, 1);
        give_up_drive(r, FAIL_WRITE_AFTER_REMAP);
    }
}

// Remaps the block and, for a read, checks that it can be read now. A drive may accept the write and still fail the
// read: without the check each repair would count as progress, and the request would start over for ever.
remap_result remap_and_check(const recovery &r, u64 block, u64 first, u64 last)
{
    // A repair changes the record. A save that is under way would begin again with each, and might never end.
    if (has_scsi_command_set(r.drive) && is_read_command(r.failed) && save_ris_busy)
        return REMAP_POSTPONED;
    begin_remap(r.logical->unit, r.volume, r.drive, block);
    const remap_result result =
        remap_listed_sectors(r.failed->cdb[0], r.logical->unit, r.volume, first, last, r.failed->parity_group_number);
    if (result != REMAP_DONE || !is_read_command(r.failed) || !is_unreadable(r.drive, block))
        return result;
    mark_media_error_unfixable(r.drive, block);
    return REMAP_DATA_LOST;
}

// Needs the stripe lock. False when the block is as bad as before, or the drive has been failed.
bool repair_block(recovery &r, u64 block, u64 first, u64 last)
{
    const remap_result result = remap_and_check(r, block, first, last);
    r.repair = result;
    switch (result) {
    case REMAP_DONE:
        if (is_write_command(r.failed))
            write_repaired_block_again(r);
        count_reallocation(r.failed);

        // A repaired block is progress, so give back the retry that this attempt costs the logical request, which may
        // have more bad blocks than retries. A write that the drive still refuses is no progress.
        if (r.logical->retry_count != UINT8_MAX && (!is_write_command(r.failed) || r.succeeded() || r.drive_has_left()))
            r.logical->retry_count++;
        break;
    case REMAP_DATA_LOST:
        if (drive_params[r.drive].drive_present && !r.succeeded())
            let_parity_write_go_ahead(r);
        break;
    case REMAP_FAILED:
        mp_add(r.drive, MP_REMAP_FAILURES, 1);
        give_up_drive(r, FAIL_REMAP);
        break;
    case REMAP_POSTPONED:
        // A read that has its data from elsewhere needn't wait: the next read comes upon the block again.
        if (!r.succeeded())
            r.next = next_step::come_again;
        break;
    }
    return result == REMAP_DONE;
}

// A drive names only the first bad block of a read. A request that starts over comes upon the others by itself, but
// one that has its data from the other members would leave them there, without redundancy.
u64 next_bad_block(const recovery &r, u64 repaired, u64 last)
{
    const u32 count = static_cast<u32>(std::min<u64>(last - repaired, recovery_read_buffer_size));
    if (!is_read_command(r.failed) || !r.succeeded() || count == 0 || OS_time_get() - busy_since > LEISURE_TICKS ||
        !is_unreadable(r.drive, repaired + 1, count))
        return NO_BLOCK;
    const sense_info sense = get_sense_info(recover_physical);
    return sense.valid && sense.information > repaired && sense.information <= last ? sense.information : NO_BLOCK;
}

void repair_medium(recovery &r)
{
    const sense_info sense = get_sense_info(r.failed);
    u64 block = blames_a_block(r, sense) ? locate_bad_block(r, sense) : NO_BLOCK;
    if (block == NO_BLOCK || !may_repair(r, sense))
        return;

    u64 first;
    u32 count;
    scsi_cdb_to_lba(r.failed->cdb, &first, &count);
    if ((IoPathVars.diags_options & DIAGS_NO_REMAP_ON_READ) || block - first >= count) {
        r.failed->driver_status = STATUS_FAILED;
        return;
    }
    if (!hold_stripe(r))
        return;

    const u64 last = first + count - 1;
    while (block != NO_BLOCK && may_repair(r, sense) && repair_block(r, block, first, last))
        block = next_bad_block(r, block, last);
}

void recover(recovery &r)
{
    if (r.volume) {
        const u32 group = map_drive_to_parity_group(r.drive, r.volume).group;
        r.failed->parity_group_number = static_cast<u8>(group);
        if (group == NO_PARITY_GROUP)
            r.next = next_step::start_over;
    }
    r.failed->driver_status = STATUS_FAILED;
    if (r.failed->operation_type == RECOVER_OPERATION) {
        regen_parity_strip(r.failed);
        return;
    }
    if (r.next == next_step::start_over || !is_recoverable(r.failed))
        return;

    if (process_errors(r.failed, r.volume, recover_physical) == retry_outcome::succeeded || !r.volume)
        return;
    if (!r.succeeded())
        regenerate(r);
    if (r.next != next_step::come_again)
        repair_medium(r);
    if (r.stripe_locked)
        unlock_stripe(r.logical->unit, r.lock_id);
}

// Sleeps a tick, lest the task spin on this one request.
void put_back(preq_struct *failed)
{
    failed->driver_status = STATUS_FAILED;
    queue_recovery(failed);
    interrupts_on unlocked;
    OS_sleep(1);
}

void write_or_fail_drive(recovery &r)
{
    const auto is_gone = [&r] { return device_is_gone(r.drive) || r.drive_has_left(); };
    if (is_gone())
        return;
    if (status_succeeded(retry_request(r.failed, recover_physical)))
        r.failed->driver_status = STATUS_RECOVERED;
    else if (!is_gone() && !may_stay(r))
        fail_drive(r.drive, recover_physical, FAIL_WRITE_RETRY);
}

// Whether the logical request will come upon the same unreadable block if it starts over.
bool has_changed_nothing(const recovery &r)
{
    const bool unreadable =
        (recover_status & RECOVER_MET_UNREADABLE_BLOCK) || get_sense_info(r.failed).key == SENSE_MEDIUM_ERROR;
    return unreadable && r.repair != REMAP_DONE && !r.drive_has_left();
}

// Tells the logical request whether it is worth starting over.
void settle_failure(recovery &r)
{
    r.logical->fatal_phys_drive = static_cast<u8>(r.drive);
    if (r.next == next_step::start_over) {
        r.failed->driver_status =
            STATUS_FAILED | STATUS_RETRY | (has_changed_nothing(r) ? STATUS_ONE_RETRY : STATUS_GOOD);
        if (!(r.logical->request_type & RT_REPEATED))
            r.logical->recovery_repeats = 0;
    } else if (r.volume) {
        if (is_write_command(r.failed) && is_redundant(r.volume) && r.failed->operation_type == DISK_OPERATION)
            write_or_fail_drive(r);
        if (!r.succeeded() && !r.volume_failed())
            r.failed->driver_status |= STATUS_RETRY;
    }
}

// False when the request is back on the queue.
bool recover_request(preq_struct *failed)
{
    logical_request *lreq = failed->logical;
    last_failed_request = failed;
    active_recover_start_time = HAL_API_Timer_ReadLPTimer();
    ++recover_requests_total;
    recover_status = 0;
    lreq->recovery_flags |= LREQ_IN_RECOVERY;

    recovery r = {.failed = failed,
                  .logical = lreq,
                  .volume = lreq->unit < MAX_UNITS && global_ris ? lreq->volume : nullptr,
                  .drive = failed->actual_drive};
    if (r.drive < MAX_DRIVES)
        r.hot_plugs = drive_params[r.drive].hot_plugs;
    recover(r);
    if (r.next == next_step::come_again) {
        put_back(failed);
        return false;
    }
    if (!r.succeeded())
        settle_failure(r);
    lreq->recovery_flags &= ~LREQ_IN_RECOVERY;
    return true;
}

}  // namespace

void error_handling_init()
{
    recover_logical = alloc_logical_request();
    recover_physical = get_physical_from_logical(recover_logical);
    for (preq_struct *&preq : regen_request)
        preq = alloc_physical_startup();
    ure_physical_block_request = alloc_physical_startup();

    recovery_read_buffer_size = get_max_safe_parity_stripe_blocks();
    recovery_read_address = keep_transfer_memory(recovery_read_buffer_size);
    recovery_buffer_address = keep_transfer_memory(RECOVERY_BUFFER_BLOCKS);
    ure_recovery_phys_block_buffer = keep_transfer_memory(PHYSICAL_BLOCK_BUFFER_BLOCKS);
    recovery_non_xor_buffer = keep_transfer_memory(SMALL_BUFFER_BLOCKS);
}

void Error_Task()
{
    while (!thread_exit()) {
        preq_struct *preq = next_failed_request();
        if (!preq) {
            OS_event_flags_get(EVENT_ERROR);
            busy_since = OS_time_get();
            continue;
        }

        if (is_held_write(preq))
            save_for_held_write(preq);
        else if (!recover_request(preq))
            continue;
        interrupts_off lock;
        to_completion_task(preq);
    }
}

bool is_error_task_idle()
{
    assert_interrupts_off();
    return !active_recover_request && recover_q.empty();
}

void queue_recovery(preq_struct *failed)
{
    // `recover_logical` carries the Error task's own commands, and the task is waiting for this one. Queued for
    // recovery it would never be taken.
    if (failed->logical == recover_logical) {
        to_completion_task(failed);
        return;
    }

    interrupts_off lock;
    recover_q.push_back(failed);
    if (recover_q.front() == failed)
        OS_event_flags_set(EVENT_ERROR);
}

bool handle_link_fault(preq_struct *, u8)
{
    return false;
}

}  // namespace tarvo
