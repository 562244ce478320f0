// What a drive's error calls for: another try, a reset, a spin-up, or the end of the drive. Task context throughout.
#pragma once
#include "firmware/core/records.h"

namespace tarvo {

// Retries `failed` through `scratch` for as long as its errors allow, and may fail the drive. `volume` may be null.
// 0: a retry succeeded, and the request's status is 2. 1: none did.
u8 process_errors(preq_struct *failed, logical_data *volume, preq_struct *scratch);

// One retry. Returns its status; its error and sense are left in `failed`.
u8 retry_request(preq_struct *failed, preq_struct *scratch);

// Sends a waiting command until it succeeds or another attempt is pointless. Returns the last status.
constexpr unsigned RECOVERY_ATTEMPTS = 3;
u8 internal_retry(internal_cmd *command, unsigned attempts);

void recover_spin_up_drive(preq_struct *failed, preq_struct *scratch, u8 *buffer);
u8 rezero_unit(preq_struct *failed, preq_struct *scratch);

}  // namespace tarvo
