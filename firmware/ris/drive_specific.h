// The record that a drive keeps about itself in its metadata area.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Registers its console commands.
void drive_specific_init();

// When a drive starts: hands its measured bandwidth back to the drive layer, if that asks for it.
void drive_specific_restore(unsigned drive);

}  // namespace tarvo
