// The firmware's start, in two halves, and its stop.
#pragma once
#include "firmware/base/shared.h"

namespace tarvo {

// Reads the local NVRAM.
void I2C_Init_Varkel();

// Asks the host driver again where the management processor's windows are.
void update_obel_data();

const char *get_operating_system();

}  // namespace tarvo
