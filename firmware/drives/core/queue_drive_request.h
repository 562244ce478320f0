// The last step before a drive: refuses a request, completes it at once, or arms its time-out and sends it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// The number of a refusal is kept in the request's `reject_code`, which the console shows.
enum class [[nodiscard]] submit_result : u8{
    QDR_ACCEPTED = 0,
    QDR_REFUSED_RESET_DELAY = 2,  // the adapter has just been reset
    QDR_REFUSED_RESET_CHECK = 3,  // the drive has not answered its test since the reset
    QDR_REFUSED_HALTED = 4,
    QDR_REFUSED_BUSY = 5,  // its queue is full, it takes new firmware, or host I/O is held back for a rebuild
    QDR_REFUSED_NO_PATH = 6,

    // Returned by `elevator_submit` alone, when it has sent nothing.
    ELEVATOR_DRIVE_BUSY = 7,
    ELEVATOR_EMPTY = 8,
};
using enum submit_result;

// Any context, but not with `Elevator_Lock` held. An accepted request may be complete and freed when this returns; a
// refused one is still the caller's. Whoever lifts the cause of a refusal other than QDR_REFUSED_BUSY must call
// `restart_device` or `restart_adapter`.
submit_result queue_drive_request(preq_struct *preq);

// Between these two, requests wait in the queues of these drives, except the calling task's internal commands and those
// that handle a hot plug or a bus reset.
void hold_drive_io_for_scan(u32 drives);
void release_drive_io_after_scan();

// An internal command of the given task, and one of the task that holds the other requests back.
bool is_command_of_task(const preq_struct *preq, int task);
bool is_command_of_scan(const preq_struct *preq);

}  // namespace tarvo
