// The host driver's side of the virtual PAL: it offers the AHCI functions to the firmware.
#pragma once

namespace tarvo {

// Fills g_DrvrCallbackInterface, at module load.
void initialize_pal();

}  // namespace tarvo
