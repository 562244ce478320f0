// Reads from the surviving members on behalf of a failed request.
#include "firmware/volumes/raid/recovery/regen_reads.h"

#include "firmware/drives/core/schedule_drive_request.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/recovery/error_task.h"

namespace tarvo {

void prepare_regen_read(preq_struct *read, const preq_struct *failed, unsigned drive)
{
    assert_in_task(TASK_ERROR);
    copy_physical_request(read, failed);
    read->logical = recover_logical;
    read->originator_code = ORIG_INTERNAL_COMMAND;
    read->operation_type = DISK_OPERATION;
    read->actual_drive = static_cast<u8>(drive);
    read->stripe_operation = 0;
    read->next_request = nullptr;
    read->sequence = nullptr;
    read->sequence_count = 0;
    read->wcxc_transfer_status = {};
    read->xor_read = 0;
    read->xor_multiply_count = 0;

    // The buffers remain the failed request's to free.
    read->physical_transfer.buffer_index = nullptr;
    read->physical_transfer.datum_staging_buffer_index = nullptr;
}

void run_regen_reads(preq_struct *first, u32 count, const preq_struct *failed, u8 unit, logical_data *ld)
{
    assert_in_task(TASK_ERROR);
    recover_logical->unit = unit;
    recover_logical->volume = ld;
    recover_logical->status = STATUS_GOOD;
    recover_logical->request_type = logical_type_of(failed) | RT_ERROR_RETRY;
    recover_logical->physical_count = count;
    recover_logical->wake_id = TASK_ERROR;
    schedule_drive_request(first, false);
    suspend_until_complete();
}

void settle_failed_write(preq_struct *failed, const logical_data *ld, bool *done_if_drive_fails)
{
    assert_in_task(TASK_ERROR);
    if (ld->volume_state != VOL_FAILED && ld->drive_state[failed->actual_drive] == MEMBER_FAILED) {
        failed->driver_status = STATUS_RECOVERED;
    } else {
        failed->driver_status = STATUS_FAILED;
        *done_if_drive_fails = true;
    }
}

bool failed_quickly(const preq_struct *failed)
{
    return failed->failed_after <= QUICK_ANSWER_TICKS * (LP_TIMER_PER_SECOND / TICKS_PER_SECOND);
}

u8 source_of_blocks(const logical_data *ld, u32 member, u64 drive_block, u32 count)
{
    interrupts_off lock;
    const u8 drive = serving_drive(ld, member);
    const member_state_code state = ld->drive_state[drive];
    const bool has_blocks =
        state == MEMBER_OK || (state == MEMBER_REBUILD && rebuild_has_passed(ld, member, drive, drive_block + count));
    return has_blocks ? drive : NO_READABLE_DRIVE;
}

bool can_do_without(const logical_data *ld, u32 drive)
{
    return ld->drive_state[drive] != MEMBER_OK || raid_api[ld->fault_tolerance_mode].drive_redundancy(drive, ld);
}

bool in_data_area(const logical_data *ld, u64 drive_block)
{
    return drive_block - ld->offset_to_data < ld->blocks_per_drive;
}

}  // namespace tarvo
