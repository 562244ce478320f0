// The record that a drive keeps about itself in its metadata area.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Registers its console commands.
void drive_specific_init();

}  // namespace tarvo
