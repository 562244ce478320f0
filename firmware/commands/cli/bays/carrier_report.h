// A carrier's registers and its tray record, as the console shows them.
#pragma once
#include "firmware/protocol/devices/carrier.h"

namespace tarvo {

void display_carrier_registers(const carrier_registers &registers);

// Task context: it reads the record.
void display_tray_data(u32 drive);

}  // namespace tarvo
