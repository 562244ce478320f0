// What becomes of a failed drive command: another try, or a report to whoever sent it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

constexpr u8 NO_SENSE_CODE = 0xFF;

struct sense_info {
    u8 key;
    u8 asc;
    u8 ascq;
    bool valid;
    u64 information;  // 0 unless valid
};

// Reads fixed and descriptor format alike. Without a CHECK CONDITION: key 0 and NO_SENSE_CODE twice.
sense_info get_sense_info(const preq_struct *preq);

// The sense data tells of an earlier command.
bool sense_is_deferred(const preq_struct *preq);

// Any context. True when the request has been queued for its drive again.
[[nodiscard]] bool drive_request_retry(preq_struct *preq);

// ORs the request's driver_status into its logical request's status.
void update_parent_status(const preq_struct *preq);

// Complete task. Records the error in the logical request and, for a pass-through, in the host's command.
void complete_task_process_error(preq_struct *preq);

// A drive has answered, or not, the command that follows a bus reset: restarts it or fails it.
void reset_recovery_request_complete(preq_struct *preq);

}  // namespace tarvo
