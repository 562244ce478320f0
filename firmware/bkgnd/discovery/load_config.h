// Start-up: choosing the configuration among the drives' copies and reconciling it with the drives that were found.
#pragma once
#include "firmware/records/volumes/load_state.h"

namespace tarvo {

// Parse task, after discovery. Leaves `global_ris` null when the drives hold no usable configuration.
void load_config(bool start_rebuild);

}  // namespace tarvo
