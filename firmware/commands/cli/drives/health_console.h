// The console's commands for the drives' health and the statistics.
#pragma once
#include "firmware/runtime/console/dump.h"

namespace tarvo {

// Registers those for the per-drive record.
void drive_specific_init();

// Registers those of the groups "show", "set" and "test".
void health_console_init();

// Of pms_reply, and so of pms_record too.
extern const field_description pms_fields[];

}  // namespace tarvo
