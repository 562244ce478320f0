// Whether a drive can sanitize itself, and whether it is at it. While it is, it counts as absent.
#pragma once
#include <optional>

#include "firmware/base/records.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// ---- Any context.

bool is_drive_sanitizing(unsigned drive);
bool erase_kcq_sanitize_in_progress(u8 key, u8 asc, u8 ascq);
void set_drive_sanitizing(unsigned drive, sanitize_kind type);

// The drive reports that its sanitize has failed. It takes no data until it is told to leave that state.
void set_sanitize_failed(unsigned drive);

// The drive is present again, or is about to be failed as any other that leaves.
void erase_clear_sanitize_params(unsigned drive);

// ---- Task context.

// For identification, before and after the spin-up.
void check_drive_sanitizing(logical_request *lreq, unsigned drive);
void update_sanitize_support(logical_request *lreq, unsigned drive);

// Returns as soon as the drive has begun. SANITIZE_TYPE_FAILED has it leave the state of a failed sanitize.
[[nodiscard]] request_status invoke_scsi_sanitize(unsigned drive, sanitize_kind type);

enum class [[nodiscard]] sanitize_answer{ready, in_progress, failed, none};
sanitize_answer ask_about_sanitize(logical_request *lreq, unsigned drive);

// Of a sanitize in progress. Nothing when the drive doesn't tell.
std::optional<unsigned> sanitize_percent(logical_request *lreq, unsigned drive);

}  // namespace tarvo
