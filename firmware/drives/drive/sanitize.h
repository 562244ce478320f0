// Whether a drive can sanitize itself, and whether it is at it.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

bool is_sanitize_in_progress();
bool is_drive_sanitizing(unsigned drive);
bool erase_kcq_sanitize_in_progress(u8 key, u8 asc, u8 ascq);
void set_drive_sanitizing(unsigned drive, u8 type);

// For identification, in task context.
void check_drive_sanitizing(logical_request *lreq, unsigned drive);
void update_sanitize_support(logical_request *lreq, unsigned drive);

void erase_clear_sanitize_params(unsigned drive);

}  // namespace tarvo
