// The firmware's start, in two halves, and its stop.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// Reads the local NVRAM.
void I2C_Init_Varkel();

// For a board that keeps all its settings in NVRAM: local_nvram_init, the other NVRAMs and their console commands.
void nvram_init();  // nothing calls it

// Sets the companion function, I2C and the enclosures up anew.
void HAL_API_ReInit();  // nothing calls it

// Asks the host driver again where the management processor's windows are.
void update_obel_data();  // nothing calls it

const char *get_operating_system();

}  // namespace tarvo
