// What a drive must offer to serve a volume, and taking a drive out of service and back.
#pragma once
#include "firmware/protocol/failure_reason.h"
#include "firmware/protocol/volume_codes.h"
#include "firmware/volumes/hooks.h"
#include "platform/types.h"

namespace tarvo {

// Whether the drive fits a `drive_type_rule`. DRIVE_RULE_NONE accepts any drive here.
bool DriveTypeCompatibilityCheck(unsigned drive, drive_type_rule rule);

// The rule that a volume gets when the host leaves it to its first drive.
drive_type_rule drive_type_rule_of(unsigned drive);

// Whether the drive suits every volume that has it as member or spare. `blocks_needed` may be null.
bool valid_replacement_type(unsigned drive);
bool valid_replacement_size(unsigned drive, u64 *blocks_needed);

// Moves a new drive to the index of a missing member that sat in the same box and bay. A `bay` of 0 compares the
// drive's own bay with those in the record. Returns the index that the drive has now.
unsigned search_for_missing_drive_replacement(unsigned drive, unsigned bay);

// The way back from drive_go_offline. Takes the global lock when the caller hasn't, and saves the record.
void drive_go_online(unsigned drive);

}  // namespace tarvo
