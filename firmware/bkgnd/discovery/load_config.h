// Start-up: takes in the configuration record, and saves it again if the drives no longer hold what it says.
#pragma once
#include "firmware/records/volumes/load_state.h"

namespace tarvo {

// Parse task, after discovery. Leaves `global_ris` null when the drives hold no usable configuration.
void load_config(bool start_rebuild);

}  // namespace tarvo
