// Holds the answers to the host's writes back while the record on the drives is dangerously old.
//
// Tests: tests/outside/configuration/no_old_data_test.cpp and tests/outside/failures/drive_failure_test.cpp.
#include "firmware/volumes/raid/state/write_hold.h"

#include "firmware/records/io_path.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/error_task.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

shared<u64> unsaved_units;  // required_save_pending reads it without the global lock

// `save_count` at the latest change that must be saved; under the global lock. A save raises the count before it copies
// the record, so once the count differs and no save is running, the changes are on the drives.
u32 save_count_at_change;

u64 units_named(unsigned unit)
{
    return unit < MAX_UNITS ? unit_bit(unit) : ~u64{0};
}

}  // namespace

void require_save_before_writes(unsigned unit)
{
    assert_interrupts_off();
    save_count_at_change = global_ris->array_config.save_count;
    unsaved_units |= units_named(unit);
}

bool required_save_pending(unsigned unit)
{
    if (!(unsaved_units & units_named(unit)))
        return false;
    interrupts_off lock;
    if (!global_ris || IoPathVars.abnormal_volume_state ||
        (global_ris->array_config.save_count != save_count_at_change && !save_ris_busy))
        unsaved_units = 0;
    return unsaved_units & units_named(unit);
}

bool hold_write_until_saved(preq_struct *preq)
{
    if (!is_held_write(preq) || !required_save_pending(preq->logical->unit))
        return false;
    queue_recovery(preq);
    return true;
}

bool is_held_write(const preq_struct *preq)
{
    return preq->originator_code == ORIG_HOST_IO && preq->operation_type == DISK_OPERATION && is_write_command(preq) &&
           status_succeeded(preq->driver_status) && preq->logical->unit < MAX_UNITS;
}

// Saves the record unless another task is doing so. That save may need the Error task, in which this runs, so we only
// sleep a tick: the write comes round again if it still has to wait.
void save_for_held_write(preq_struct *write)
{
    assert_in_task(TASK_ERROR);
    const unsigned unit = write->logical->unit;
    if (required_save_pending(unit) && !save_ris_busy)
        save_ris();
    if (required_save_pending(unit))
        OS_sleep(1);

    // The drives that should have got the record may have failed too.
    if (write->logical->volume->volume_state == VOL_FAILED)
        write->driver_status = STATUS_FAILED;
}

}  // namespace tarvo
