// How the host's commands name a drive.
#pragma once
#include "firmware/base/records.h"

namespace tarvo {

// Writes the two bytes target and bus, and returns the bus.
u8 set_lun_address(u8 *target_and_bus, u32 drive);

// The reverse. Bus 0 gives a number far above every drive's.
u32 extract_drive_from_lun_address(const u8 *target_and_bus);

// The drive of a management command, which has the number's low byte in CDB byte 2 and its high byte in byte 9.
u16 extract_drive_from_block(const logical_request *lreq);

}  // namespace tarvo
