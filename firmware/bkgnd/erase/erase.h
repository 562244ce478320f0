// Erase and sanitize of drives and volumes.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// Result codes of an erase that did not complete.
constexpr u8 ERASE_ABORTED_BY_HOST = 101;
constexpr u8 ERASE_DRIVE_FAILED = 102;
constexpr u8 ERASE_CONFIGURATION_CHANGED = 104;

// The sanitize type of a drive that was found in the middle of one.
constexpr u8 SANITIZE_RESUMED = 15;

void erase_restart();

// Background task: one step.
void erase(u32 now);

// Of the drive, or with MAX_DRIVES of the unit.
void erase_abort(unsigned unit, unsigned drive, u8 reason);

// MAX_UNITS: for any unit.
bool erase_pending(unsigned unit);
bool is_erase_needed();

// The drive itself is being erased, with a pattern.
bool drive_is_being_overwritten(unsigned drive);

bool is_sanitize_in_progress();
bool is_drive_sanitizing(unsigned drive);
bool erase_kcq_sanitize_in_progress(u8 key, u8 asc, u8 ascq);
void set_drive_sanitizing(unsigned drive, u8 type);
void check_drive_sanitizing(logical_request *lreq, unsigned drive);
void update_sanitize_support(logical_request *lreq, unsigned drive);
void erase_clear_sanitize_params(unsigned drive);

// Management commands.
handler_result bmic_erase_invoke(logical_request *lreq);
handler_result bmic_erase_sense(logical_request *lreq);

}  // namespace tarvo
