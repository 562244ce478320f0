// Which drives and volumes are being erased, or wait for it.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Result codes of an erase that did not complete.
constexpr u8 ERASE_ABORTED_BY_HOST = 101;
constexpr u8 ERASE_DRIVE_FAILED = 102;
constexpr u8 ERASE_CONFIGURATION_CHANGED = 104;

// MAX_UNITS: for any unit.
bool erase_pending(unsigned unit);
bool is_erase_needed();

// The drive itself is being erased, with a pattern.
bool drive_is_being_overwritten(unsigned drive);

// The drive is being erased, or a volume that it belongs to and that has not failed.
bool drive_being_erased(unsigned drive);

}  // namespace tarvo
